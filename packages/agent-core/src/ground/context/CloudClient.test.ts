/*
 * Runs the client against a real local HTTP server, with a main line whose token questions the
 * tests answer by hand. That lets a test decide when a token arrives and which one, then compare
 * the questions asked with the requests that reached the server. The cases cover a shared
 * question, the forced refresh after a 401, and cancellation.
 */
import { once } from "node:events";
import { createServer, type IncomingHttpHeaders } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { expect, onTestFinished, test, vi } from "vitest";
import { lineToTest } from "../surroundings/mainLine.fixture.ts";
import { type CloudCall, CloudClient } from "./CloudClient.ts";

/** A service that takes only the token "fresh". */
async function clientOfService() {
  const requests: { headers: IncomingHttpHeaders; body: string }[] = [];
  const server = createServer(async (request, response) => {
    // Added only once the body has been read, so an entry in the list is complete.
    requests.push({ headers: request.headers, body: await text(request) });
    response.writeHead(request.headers.authorization === "Bearer fresh" ? 200 : 401).end();
  });
  // Port 0 lets the system pick a free port, so the address can be read only after this event.
  await once(server.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => server.close().closeAllConnections());
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const { main, questions } = lineToTest();
  const life = new AbortController();
  const client = new CloudClient({ accountId: "account-1", companyId: "company-1" }, main, life.signal);
  /** Resolves with the status, or with why there is none. */
  const call = (fields: Partial<CloudCall> = {}) =>
    client.fetch(url, { reason: "test", ...fields }).then(
      ({ status }) => status,
      (error) => (error.name === "AbortError" ? error.name : error.code),
    );
  // Needed for later questions, which come up only after a 401 has travelled back from the server.
  const question = (index: number) => vi.waitUntil(() => questions[index], { timeout: 10_000, interval: 5 });
  return { call, question, questions, requests, life };
}

test("calls at the same time share one question, and carry token, application and company", async () => {
  const { call, questions, requests } = await clientOfService();
  const calls = [call(), call({ headers: { accept: "text/csv" } })];
  // No wait is needed: an unforced call runs synchronously up to its question.
  questions[0]?.answer("fresh");
  expect(await Promise.all(calls)).toEqual([200, 200]);
  expect(questions.map(({ params }) => params)).toEqual([{ reason: "test", minValidForMs: 60_000 }]);
  expect(requests.find(({ headers }) => headers.accept === "text/csv")?.headers).toMatchObject({
    "x-app-code": "quorell",
    "x-korvane-company-id": "company-1",
  });
});

// The last column counts requests. With null the second attempt fails before it sends anything,
// which leaves one.
test.each([
  ["fresh", 200, 2],
  ["stale again", 401, 2],
  [null, "NOT_ALLOWED", 1],
])("after a 401 a refresh is forced, once; the token %s ends the call with %s", async (token, outcome, sendings) => {
  const { call, question, questions, requests } = await clientOfService();
  const ended = call({ method: "PUT", body: "a board" });
  (await question(0)).answer("stale");
  (await question(1)).answer(token);
  expect(await ended).toBe(outcome);
  expect(questions.map(({ params }) => params?.forceRefresh)).toEqual([undefined, true]);
  expect(requests.map(({ body }) => body)).toEqual(Array(sendings).fill("a board"));
});

test("a call that needs a refresh waits for the open question, and doesn't make do with its answer", async () => {
  const { call, question, questions, requests } = await clientOfService();
  const refused = call();
  questions[0]?.answer("stale");
  // Gives the answered question time to be cleared. Otherwise the later call would share it and
  // get "stale" as well.
  await new Promise(setImmediate);
  const later = call();
  await vi.waitUntil(() => requests.length === 1, { timeout: 10_000 });
  expect(questions).toHaveLength(2);
  questions[1]?.answer(null);
  // The null ended only the later call. The refused one waited for that unforced question to
  // close, then asked a third with force.
  (await question(2)).answer("fresh");
  expect([await refused, await later, questions[2]?.params?.forceRefresh]).toEqual([200, "NOT_ALLOWED", true]);
});

test("a cancelled call ends without waiting for its token, and after the context's end no token is used", async () => {
  const { call, questions, requests, life } = await clientOfService();
  const wish = new AbortController();
  const [cancelled, other] = [call({ signal: wish.signal }), call()];
  wish.abort();
  expect(await cancelled).toBe("AbortError");
  life.abort();
  // Comes after the context's end, so neither waiting call sends it. The call made below stops
  // before it asks, which keeps the count at one question.
  questions[0]?.answer("another account's");
  expect([await other, await call()]).toEqual(["AbortError", "AbortError"]);
  expect([questions.length, requests]).toEqual([1, []]);
});
