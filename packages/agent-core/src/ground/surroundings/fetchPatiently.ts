import { once } from "node:events";
import { type IncomingMessage, request } from "node:http";
import { ReadableStream } from "node:stream/web";
import { isLoopbackHost } from "@korvane/settings";

interface PatientCall {
  method?: string;
  headers: Record<string, string>;
  body?: string;
  signal: AbortSignal;
}

export const isOnThisComputer = (address: string) => isLoopbackHost(new URL(address).hostname);

/** `fetch` hangs up after five minutes without a word. On this computer only the signal ends the wait. */
export async function fetchPatiently(address: string, { body, signal, ...call }: PatientCall): Promise<Response> {
  if (!address.startsWith("http:") || !isOnThisComputer(address)) return fetch(address, { ...call, body, signal });
  signal.throwIfAborted();
  const asked = request(address, call);
  // Given to `request`, the signal would also end the connection, which by then may carry another call.
  signal.addEventListener("abort", () => asked.destroy(), { once: true });
  // Once the answer has begun, its stream tells of a failure. Without a listener the request would end the process.
  asked.on("error", () => {});
  asked.end(body);
  const [answer]: IncomingMessage[] = await once(asked, "response");
  if (!answer) throw new Error("An answer without a message");
  // Whoever reads it hears of a failure. Whoever has stopped reading doesn't want to.
  answer.on("error", () => {});
  return new Response(ReadableStream.from(answer) as ConstructorParameters<typeof Response>[0], {
    status: answer.statusCode,
    headers: plainHeadersOf(answer),
  });
}

function plainHeadersOf({ headers }: IncomingMessage): Record<string, string> {
  return Object.fromEntries(Object.entries(headers).map(([name, value]) => [name, String(value)]));
}
