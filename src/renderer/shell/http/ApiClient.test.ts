/*
 * Drives the API client against real HTTP servers on the loopback address and checks what reaches
 * them and how failures come back. Each test passes a route to connect, which starts a server,
 * builds a client whose token and company live in a mutable object, and leaves the session refresh
 * pending until the test ends it. The recorded calls and the refresh mock then show how often
 * something was sent or renewed.
 */
import { once } from "node:events";
import { createServer, type IncomingHttpHeaders, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import type { AuthSnapshot } from "@korvane/protocol";
import { expect, onTestFinished, test, vi } from "vitest";
import { createApiClient } from "./ApiClient.ts";
import { onForcedLogout } from "./forcedLogout.ts";
import { isWorthRetrying } from "./isWorthRetrying.ts";

type Call = { url: string; headers: IncomingHttpHeaders; body: string };
type Route = (response: ServerResponse, call: Call) => unknown;

const json = (response: ServerResponse, status: number, body: unknown) =>
  response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(body));
/**
 * Answers with the request's own path, so a test sees which request an answer belongs to.
 */
const needsNewToken: Route = (response, { url, headers }) =>
  json(response, headers.authorization === "Bearer new" ? 200 : 401, url);

async function serve(route: Route) {
  const calls: Call[] = [];
  const server = createServer(async (request, response) => {
    const call = { url: request.url ?? "", headers: request.headers, body: await text(request) };
    calls.push(call);
    route(response, call);
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  // Open connections are cut too, as a route may leave an answer unfinished.
  onTestFinished(() => server.close().closeAllConnections());
  return { calls, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

async function connect(route: Route) {
  const { calls, url } = await serve(route);
  const held = { token: "old" as string | null, companyId: "c1" };
  // Replaced at once by the promise's resolve, since a promise runs its executor synchronously.
  let endRefresh = (_accessToken: string | null) => {};
  const refreshed = new Promise<string | null>((resolve) => {
    endRefresh = resolve;
  });
  const ensureFreshSession = vi.fn(async () => ({ accessToken: await refreshed }) as AuthSnapshot);
  const client = createApiClient({
    baseUrl: `${url}//`,
    serviceOrigins: [url],
    getAccessToken: () => held.token,
    setAccessToken: (token) => Object.assign(held, { token }),
    getCompanyId: () => held.companyId,
    ensureFreshSession,
  });
  return { client, calls, held, ensureFreshSession, endRefresh };
}

test("requests before, during and across a refresh share it, and one replay's failure is its own", async () => {
  let answerSlow = () => {};
  const { client, calls, ensureFreshSession, endRefresh } = await connect((response, call) => {
    if (call.headers.authorization === "Bearer new" && call.url === "/gone") return json(response, 404, {});
    if (call.url === "/never") return json(response, 401, {});
    // Only the old-token try of /slow is held back; its replay is answered straight away.
    if (call.url === "/slow" && call.headers.authorization === "Bearer old")
      answerSlow = () => needsNewToken(response, call);
    else needsNewToken(response, call);
  });
  const outcome = (path: string) => client.get(path).catch(({ status }) => status);
  const [slow, ...early] = ["/slow", "/gone", "/a", "/never"].map(outcome);
  // All four must have arrived and the refresh begun before the next request, or /during would go
  // out with the old token.
  await expect.poll(() => [calls.length, ensureFreshSession.mock.calls.length]).toEqual([4, 1]);
  const during = outcome("/during");
  endRefresh("new");
  expect(await Promise.all([...early, during])).toEqual([404, "/a", 401, "/during"]);
  // Its 401 is about a token that has been replaced meanwhile, so it is replayed without a second
  // refresh.
  answerSlow();

  expect(await slow).toBe("/slow");
  expect(ensureFreshSession.mock.calls).toEqual([[{ forceRefresh: true, reason: "renderer-401" }]]);
  // Two sends of /never, the first and its one replay, and one of /during, which waited for the
  // new token.
  expect(calls.filter(({ url }) => url === "/during" || url === "/never")).toHaveLength(3);
});

test("a session that can't be refreshed fails all who wait with one error, and is forgotten", async () => {
  const { client, calls, held, endRefresh } = await connect(needsNewToken);
  const failures = ["/a", "/b"].map((path) => client.get(path).catch((error) => error));
  await expect.poll(() => calls.length).toBe(2);
  // Fails with its own 401 while the refresh is still pending, since it opted out of waiting.
  await expect(client.get("/c", { skipAuthRefresh: true })).rejects.toMatchObject({ kind: "http", status: 401 });
  endRefresh(null);

  const [first, second] = await Promise.all(failures);
  expect(first).toBe(second);
  expect(first).toMatchObject({ kind: "auth-refresh", refreshError: { kind: "network", message: "SESSION_EXPIRED" } });
  expect(held.token).toBeNull();
});

test("whoever waits for a new token that doesn't come hears of it after 10 s, and needn't wait again", async () => {
  const { client, ensureFreshSession } = await connect(needsNewToken);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const failure = client.get("/a").catch((error) => error);
  // The clock may move only once the refresh has begun, as its time limit doesn't run before.
  await expect.poll(() => ensureFreshSession.mock.calls.length).toBe(1);
  vi.advanceTimersByTime(10_000);
  expect(await failure).toMatchObject({ kind: "auth-refresh", refreshError: { code: "TIMEOUT" } });
  expect(isWorthRetrying(await failure)).toBe(false);
});

test("a stranger gets neither token nor company, and ends no session; nor does a word about the last company", async () => {
  // Sends the query back as the JSON body, so each address below spells out its own refusal.
  const refuse: Route = (response, { url }) =>
    json(response, 403, Object.fromEntries(new URLSearchParams(url.slice(1))));
  const [stranger, { client, held }] = [await serve(refuse), await connect(refuse)];
  const heard = vi.fn();
  onTestFinished(onForcedLogout(heard));
  const refused = (url: string) => client.get(url).catch(() => {});

  await refused(`${stranger.url}/?error=ACCOUNT_SUSPENDED`);
  // A filled error field wins over code, so this code is not heeded.
  await refused("/?error=OTHER&code=ACCOUNT_SUSPENDED");
  const late = refused("/?error=MEMBER_NOT_FOUND");
  // Switched while the refusal is under way: it was asked for as c1 and arrives under c2, so it
  // must end nothing.
  held.companyId = "c2";
  await late;
  // In a query + stands for a space: the blank error gives way to code, and the message is
  // trimmed.
  await refused("/?error=+&code=WORKSPACE_SUSPENDED&message=+Closed");

  expect(JSON.stringify(stranger.calls)).not.toMatch(/Bearer|x-korvane/);
  expect(heard.mock.calls).toEqual([[{ code: "WORKSPACE_SUSPENDED", message: "Closed", status: 403 }]]);
});

test("writes address, headers and body as the services expect them", async () => {
  const { client, calls } = await connect((response) => response.writeHead(204).end());
  // An array repeats its key, undefined is left out and null is written as the text null.
  const params = { tag: ["a", "b"], none: undefined, empty: null };
  expect(await client.get("//list", { params, data: { x: 1 }, includeWorkspaceHeader: true })).toBeUndefined();
  await client.post("text", "as it is", { skipCompanyHeader: true });
  await client.patch("record", { x: 1 });

  const context = { authorization: "Bearer old", "x-app-code": "quorell", "x-korvane-workspace-id": "c1" };
  expect(calls).toMatchObject([
    { url: "/list?tag=a&tag=b&empty=null", body: "", headers: context },
    { url: "/text", body: "as it is" },
    { body: '{"x":1}', headers: { "content-type": "application/json", "x-korvane-company-id": "c1" } },
  ]);
  // toMatchObject lets extra headers pass, so the absence needs a check of its own.
  expect(calls[1]?.headers).not.toHaveProperty("x-korvane-company-id");
});

test("every failure has its kind, also when the body stalls or isn't the JSON it claims to be", async () => {
  const { client } = await connect((response, { url }) => {
    // The headers and one brace go out at once, but only /broken ever ends, so for /stalls the
    // time limit has to cover the body as well.
    response.writeHead(200, { "content-type": "application/json" }).write("{");
    if (url === "/broken") response.end();
  });
  await expect(client.get("/stalls", { timeoutMs: 50 })).rejects.toMatchObject({ kind: "network", code: "TIMEOUT" });
  await expect(client.get("/broken")).rejects.toMatchObject({ kind: "network" });
  await expect(client.get("/stalls", { signal: AbortSignal.abort() })).rejects.toMatchObject({ kind: "cancelled" });
});
