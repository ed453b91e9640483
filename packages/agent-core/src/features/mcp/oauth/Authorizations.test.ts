import { rmSync } from "node:fs";
import { join } from "node:path";
import { MCP_OAUTH_LOOPBACK_REDIRECT_URL } from "@korvane/protocol";
import { expect, onTestFinished, test } from "vitest";
import { call } from "../../../scripted/Scene.ts";
import { createTestAgent, type TestAgent } from "../../../testing/index.ts";
import { signedInAgent, taskIn } from "../../../testing/testAgent.fixture.ts";
import { everythingIn, mcpAgent } from "../mcpAgent.fixture.ts";
import { remoteServer, toolNamed } from "../remoteServer.fixture.ts";

const ECHO = "mcp:remote#echo";
const PATIENTLY = { timeout: 10_000 };

const callBack = (agent: TestAgent, url: string) =>
  agent.line.postMessage({ event: "mcp.oauth.callback", payload: { url } });
const pagesOpenedBy = ({ messages }: TestAgent) =>
  messages.all.flatMap((message) =>
    "event" in message && message.event === "mcp.oauth.open" ? message.payload.url : [],
  );

async function withProtectedServer(oauth: object = {}) {
  const remote = await remoteServer({ isProtected: true });
  const time = { aheadMs: 0 };
  const agent = await mcpAgent({ clock: () => Date.now() + time.aheadMs });
  const authentication = { kind: "oauth", mode: "authorization_code_pkce", clientProvisioning: "dcr", ...oauth };
  const transport = { kind: "auto", url: remote.url };
  const { server } = (await agent.setUp("create", { name: "Remote", transport, authentication })).data;
  expect(server).toMatchObject({ authStatus: "unknown", nextAction: "begin_oauth" });
  const { serverId } = server;

  async function begin() {
    const { data } = await agent.setUp("begin_oauth", { serverId });
    const complete = () => agent.setUp("complete_oauth", { serverId, oauthAttemptId: data.oauthAttempt.attemptId });
    return { attempt: data.oauthAttempt, page: pagesOpenedBy(agent.agent).at(-1) ?? "", complete };
  }
  async function authorize() {
    const { page, complete } = await begin();
    callBack(agent.agent, remote.allow(page));
    return complete();
  }
  return { ...agent, remote, time, serverId, begin, authorize };
}

test("only the callback with our state counts, and only once", async () => {
  const { agent, home, window, remote, serverId, setUp, act, statusOf, begin } = await withProtectedServer();
  expect((await setUp("preflight", { url: remote.url })).data.preflight).toMatchObject({
    access: "authentication_required",
    recommendation: { authenticationKind: "oauth", mode: "authorization_code_pkce", clientProvisioning: "dcr" },
  });
  const { page, complete } = await begin();
  expect((await begin()).page).toBe(page);
  callBack(agent, remote.allow(page).replace("state=", "state=forged"));
  expect(await statusOf(serverId)).toMatchObject({ authStatus: "pending", nextAction: "complete_oauth" });

  const callback = remote.allow(page);
  for (const _time of [1, 2]) callBack(agent, callback);
  expect((await complete()).data.server).toMatchObject({ authStatus: "authenticated", catalogStatus: "fresh" });
  callBack(agent, callback);
  expect(await act(ECHO)).toMatchObject({ ok: true });
  expect(remote.tokenRequests).toMatchObject([{ redirect_uri: MCP_OAUTH_LOOPBACK_REDIRECT_URL, resource: remote.url }]);
  const told = everythingIn(home) + JSON.stringify(window.messages.all);
  expect(told).not.toMatch(new RegExp(`access-token-|refresh-token-|${remote.tokenRequests[0]?.code_verifier}`));
});

test("a server of which only the address was pasted is signed in to once it has asked for that", async () => {
  const remote = await remoteServer({ isProtected: true });
  const { agent, setUp, act, statusOf } = await mcpAgent();
  const config = { mcpServers: { remote: { url: remote.url } } };
  const load = async () => (await setUp("import", { format: "cursor", config })).data.items[0];
  const { serverId } = await load();
  expect(await statusOf(serverId)).toMatchObject({ nextAction: "begin_oauth" });
  const { attemptId } = (await setUp("begin_oauth", { serverId })).data.oauthAttempt;
  callBack(agent, remote.allow(pagesOpenedBy(agent)[0] ?? ""));
  expect(await setUp("complete_oauth", { serverId, oauthAttemptId: attemptId })).toMatchObject({ ok: true });
  expect(await load()).toMatchObject({ status: "already_installed" });
  expect(await act(ECHO)).toMatchObject({ ok: true });
});

test("a callback that reaches a restarted agent before its context is kept for it", async () => {
  const { agent, home, remote, serverId, begin } = await withProtectedServer();
  const { page } = await begin();
  agent.kill();
  const restarted = createTestAgent({ home });
  onTestFinished(restarted.kill);
  callBack(restarted, remote.allow(page));
  await restarted.signIn({ accountId: "account-1", companyId: "company-2" });
  expect(remote.tokenRequests).toEqual([]);
  const window = await restarted.signIn();
  await expect
    .poll(() => window.control("mcp", "get", { serverId }), PATIENTLY)
    .toMatchObject({ data: { authStatus: "authenticated", catalogStatus: "fresh" } });
});

test.each([
  { status: "denied", aheadMs: 0, spoil: (url: string) => url.replace(/code=[^&]+/, "error=access_denied") },
  { status: "failed", aheadMs: 0, spoil: (url: string) => url.replace("code=", "code=wrong") },
  { status: "expired", aheadMs: 10 * 60_000, spoil: (url: string) => url },
])("an attempt that is $status gives no access, and the next one may", async ({ status, aheadMs, spoil }) => {
  const { agent, remote, time, serverId, statusOf, begin, authorize } = await withProtectedServer();
  const { page, complete } = await begin();
  time.aheadMs = aheadMs;
  callBack(agent, spoil(remote.allow(page)));
  expect(await complete()).toMatchObject({ ok: false, data: { oauthAttempt: { status } } });
  expect([remote.accessTokens.size, (await statusOf(serverId)).nextAction]).toEqual([0, "begin_oauth"]);
  expect(await authorize()).toMatchObject({ ok: true });
});

test("a token is renewed when it ends or is refused, and asked for again when that fails or the key is gone", async () => {
  const client = { clientProvisioning: "preconfigured", clientId: "ours", clientSecret: "client-secret-1" };
  const { agent, home, remote, time, serverId, act, statusOf, authorize } = await withProtectedServer(client);
  await authorize();
  time.aheadMs = 3_600_000;
  expect(await act(ECHO)).toMatchObject({ ok: true });
  remote.accessTokens.clear();
  expect(await act(ECHO)).toMatchObject({ ok: true });
  const renewal = { grant_type: "refresh_token", login: `Basic ${btoa("ours:client-secret-1")}` };
  expect(remote.tokenRequests.slice(1)).toMatchObject([renewal, renewal]);

  remote.accessTokens.clear();
  remote.grants.clear();
  expect((await act(ECHO)).errorText).toMatch(/^MCP_OAUTH_REQUIRED/);
  expect(await statusOf(serverId)).toMatchObject({ authStatus: "expired", nextAction: "begin_oauth" });
  expect(everythingIn(home)).not.toContain("client-secret-1");
  agent.kill();
  rmSync(join(home, "dev"), { recursive: true });
  expect(await (await mcpAgent({ home })).statusOf(serverId)).toMatchObject({ nextAction: "configure" });
});

test("what a task may do with a server's tool lasts while its token is renewed, until somebody signs in anew", async () => {
  const { window, wanted, time, authorize } = await withProtectedServer();
  const { runOnce } = await taskIn(window, "Count the orders");
  const useTool = () => {
    wanted.push(call("tool_action", { toolName: ECHO }));
    return runOnce();
  };
  await authorize();
  expect(await useTool()).toBe("waiting");
  time.aheadMs = 3_600_000;
  expect(await useTool()).toBe("completed");
  await authorize();
  expect(await useTool()).toBe("waiting");
});

test("a grant from another machine, or for another address, is not used", async () => {
  const { agent, home, remote, serverId, authorize } = await withProtectedServer();
  await authorize();
  agent.kill();
  rmSync(join(home, "dev"), { recursive: true });
  const imported = await mcpAgent({ home });
  expect(await imported.statusOf(serverId)).toMatchObject({ authStatus: "expired", nextAction: "begin_oauth" });

  await imported.setUp("begin_oauth", { serverId });
  const transport = { kind: "sse", url: `${remote.origin}/events` };
  await imported.setUp("update", { serverId, expectedConfigRevision: 1, transport });
  callBack(imported.agent, remote.allow(pagesOpenedBy(imported.agent)[0] ?? ""));
  expect(await imported.statusOf(serverId)).toMatchObject({ authStatus: "unknown" });
  expect(remote.tokenRequests).toHaveLength(1);
});

test("a device code is shown to the user, and asked about until it is allowed", async () => {
  const { agent, remote, begin } = await withProtectedServer({ mode: "device_code" });
  const { attempt, complete } = await begin();
  expect([attempt.userCode, pagesOpenedBy(agent)]).toEqual(["AB-12", []]);
  const completed = complete();
  await expect.poll(() => remote.tokenRequests.length, { ...PATIENTLY, interval: 10 }).toBeGreaterThan(0);
  remote.grants.set("device-1", "");
  expect((await completed).data.server).toMatchObject({ authStatus: "authenticated", connectionStatus: "available" });
});

test.each([
  [{ metadata: { authorization_endpoint: "http://login.example" } }, "MCP_OAUTH_MODE_NOT_SUPPORTED"],
  [{ metadata: { registration_endpoint: "http://login.example" } }, "MCP_OAUTH_MODE_NOT_SUPPORTED"],
  [{ metadata: { code_challenge_methods_supported: ["plain"] } }, "MCP_OAUTH_MODE_NOT_SUPPORTED"],
  [{ resource: "https://bank.example/mcp" }, "MCP_OAUTH_MODE_NOT_SUPPORTED"],
  [{ metadata: { registration_endpoint: undefined } }, "MCP_OAUTH_CLIENT_PROVISIONING_REQUIRED"],
])("no page opens for a server with %j", async (oddity, code) => {
  const { agent, remote, serverId, setUp } = await withProtectedServer();
  Object.assign(remote, oddity);
  expect((await setUp("begin_oauth", { serverId })).data).toMatchObject({
    operation: { status: "failed", code },
    server: { nextAction: "configure" },
  });
  expect(pagesOpenedBy(agent)).toEqual([]);
});

test("the scenario can be put off, opens its page again on request, and authorizes anew the next time", async () => {
  const remote = await remoteServer({ isProtected: true });
  remote.tools = [toolNamed("count_open_orders")];
  remote.result = { content: [], structuredContent: { company: "Acme", openOrders: 3 } };
  const { agent, window } = await signedInAgent({ gatewayOrigin: remote.origin });
  async function play(...choices: string[]) {
    let last = await window.run("mcp auth");
    for (const choice of choices) {
      if (choice === "done") callBack(agent, remote.allow(pagesOpenedBy(agent).at(-1) ?? ""));
      last = await window.answer(last, [{ cardId: "authorization", selectedOptionIds: [choice] }]);
    }
    if (last.event.type === "WAITING_REQUESTED") await window.answer(last);
    const parts = (await window.snapshot(last.sessionId)).messages.flatMap((message) => message.parts);
    expect(parts.filter((part) => part.type === "tool-result" && !part.ok)).toEqual([]);
    return Object(parts.at(-1)).text;
  }
  expect(await play("cancel")).toMatch(/^Without your permission/);
  expect(await play("reopen", "done")).toContain("Acme has **3** open orders");
  expect(await play("done")).toContain("Acme has **3** open orders");
  expect([pagesOpenedBy(agent).length, remote.accessTokens.size]).toEqual([4, 2]);
});

test("after a refusal that names a missing scope, the next authorization asks for it too", async () => {
  const { agent, remote, serverId, act, statusOf, authorize } = await withProtectedServer({ scopes: ["read"] });
  await authorize();
  remote.missingScope = "write";
  expect((await act(ECHO)).errorText).toMatch(/^MCP_SERVER_AUTH_FAILED/);
  expect(await statusOf(serverId)).toMatchObject({ nextAction: "begin_oauth" });

  remote.missingScope = undefined;
  await authorize();
  expect(pagesOpenedBy(agent).map((page) => new URL(page).searchParams.get("scope"))).toEqual(["read", "read write"]);
  expect(await act(ECHO)).toMatchObject({ ok: true });
});
