/** Quotes inside of what the model says are escaped, so this finds only the service's own count. */
const PROMPT_TOKENS = /"prompt_tokens"\s*:\s*(\d+)/;

/**
 * Passes the stream on, and tells how many tokens the service has read. It says so after the answer's end, so the
 * reading goes on by itself then, until the stream ends.
 */
export async function* notingUsage(
  stream: AsyncIterable<string>,
  note: (promptTokens: number) => void,
): AsyncGenerator<string> {
  const pieces = stream[Symbol.asyncIterator]();
  let unread = "";
  async function next(): Promise<string | undefined> {
    const { done, value } = await pieces.next();
    if (done) return undefined;
    unread = (unread + value).slice(-value.length - 100);
    const [, tokens] = PROMPT_TOKENS.exec(unread) ?? [];
    if (tokens) note(Number(tokens));
    return value;
  }

  let isOver = false;
  try {
    for (let piece = await next(); piece !== undefined; piece = await next()) yield piece;
    isOver = true;
  } catch (error) {
    isOver = true;
    throw error;
  } finally {
    // A line that breaks by now has done its work.
    if (!isOver) void readOn(next).catch(() => {});
  }
}

async function readOn(next: () => Promise<string | undefined>): Promise<void> {
  while ((await next()) !== undefined);
}
