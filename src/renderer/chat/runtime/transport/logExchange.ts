/** What the lines of an exchange say after its area. */
const exchangeWords = {
  query: { request: "request", result: "result", error: "error" },
  change: { request: "request", result: "result ok", error: "result error" },
  model: { request: "request", result: "response", error: "error" },
  plan: { request: "resolve request", result: "resolve acknowledged", error: "resolve failed" },
};

/** Logs a request and its outcome. Give it ids, counts and flags only: never chat text, titles or file names. */
export async function logExchange<Result>(
  area: string,
  words: keyof typeof exchangeWords,
  fields: object,
  exchange: () => Promise<Result>,
  describe?: (result: Result) => object,
): Promise<Result> {
  const line = exchangeWords[words];
  console.info(`[${area}] ${line.request}`, fields);
  try {
    const result = await exchange();
    console.info(`[${area}] ${line.result}`, { ...fields, ...describe?.(result) });
    return result;
  } catch (error) {
    console.warn(`[${area}] ${line.error}`, fields, error);
    throw error;
  }
}
