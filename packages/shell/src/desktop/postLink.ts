import { requireWebAddress } from "./requireWebAddress.ts";

const TIMEOUT_MS = 30_000;

/** Has the server at `visitor` follow a link in place of a person, and gives the link with which it comes back, if any. */
export async function postLink(visitor: string, url: string): Promise<string | undefined> {
  requireWebAddress(url);
  const response = await fetch(visitor, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify({ url }),
    signal: AbortSignal.timeout(TIMEOUT_MS),
  });
  // An answer that is not JSON brings no link.
  const { link } = Object(await response.json().catch(() => undefined));
  if (response.ok) return typeof link === "string" ? link : undefined;
  const error = new Error(`KORVANE_OPEN_EXTERNAL answered the link with status ${response.status}.`);
  throw Object.assign(error, { code: "OPEN_FAILED" });
}
