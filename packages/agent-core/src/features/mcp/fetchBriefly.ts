import { withTimeLimit } from "../../ground/surroundings/withTimeLimit.ts";

const ANSWER_LIMIT_MS = 15_000;

/** For a request whose whole answer should be there at once. */
export function fetchBriefly(url: string | URL, init: RequestInit | undefined, signal: AbortSignal): Promise<Response> {
  return fetch(url, { ...init, signal: withTimeLimit(ANSWER_LIMIT_MS, signal) });
}
