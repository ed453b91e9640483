/*
 * Checks the guard by calling its handler directly with made-up headers, and the stored recursion
 * limit against a small HTTP server that plays the assistant's address.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { expect, onTestFinished, test } from "vitest";
import { onlyStudio } from "./onlyStudio.ts";
import { persistStudioRecursionLimit, RECURSION_LIMIT } from "./persistStudioRecursionLimit.ts";
import { studio } from "./studio.ts";

// The text "null" is what a browser sends for a sandboxed page; unlike a missing header, it is
// refused. The last row has no origin, so its host name alone must turn it away.
test.each([
  ["no web page", { host: "127.0.0.1:4000" }, true],
  ["the studio", { host: "localhost:4000", origin: "https://studio.example" }, true],
  ["another page", { host: "127.0.0.1:4000", origin: "https://evil.example" }, false],
  ["a page in a sandbox", { host: "[::1]:4000", origin: "null" }, false],
  ["a page whose name leads to this computer", { host: "evil.example:4000" }, false],
])("a request of %s", async (_sender, headers, isServed) => {
  studio.origin = "https://studio.example";
  const answer = onlyStudio["~handlerCache"].authenticate?.(new Request("http://server/threads", { headers }));
  if (isServed) await expect(answer).resolves.toBe("studio");
  else await expect(answer).rejects.toMatchObject({ status: 403 });
});

test.each([
  [{ recursion_limit: 25, tags: ["a"] }, { config: { recursion_limit: RECURSION_LIMIT, tags: ["a"] } }],
  [{ recursion_limit: RECURSION_LIMIT }, undefined],
])("an assistant with %j is sent %j", async (config, expected) => {
  // Stays undefined unless a PATCH arrives, which is what the second row expects: a limit that is
  // right already is not written again.
  let sent: unknown;
  const server = createServer(async (request, response) => {
    if (request.method === "PATCH") sent = JSON.parse(await text(request));
    response.end(JSON.stringify({ config }));
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void server.close());
  // The port, picked by the system, is known only once the server listens.
  await new Promise((resolve) => server.once("listening", resolve));
  await persistStudioRecursionLimit(`http://127.0.0.1:${(server.address() as AddressInfo).port}`);
  expect(sent).toEqual(expected);
});
