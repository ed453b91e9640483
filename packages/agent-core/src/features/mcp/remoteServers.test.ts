import { readFileSync } from "node:fs";
import { join } from "node:path";
import { checked, ToolPresentationControlData } from "@korvane/protocol";
import { expect, test } from "vitest";
import { NOTES } from "../../conversation/tools/ToolOutput.ts";
import { call } from "../../scripted/Scene.ts";
import { TEST_CONTEXT, type TestWindow } from "../../testing/index.ts";
import { freshHome } from "../../testing/testAgent.fixture.ts";
import { everythingIn, mcpAgent, NO_AUTHENTICATION } from "./mcpAgent.fixture.ts";
import { remoteServer, toolNamed } from "./remoteServer.fixture.ts";

const ECHO = "mcp:remote#echo";
const saying = (text: string) => ({ content: [{ type: "text", text }] });
const at = (url: string) => ({
  name: "Remote",
  transport: { kind: "streamable-http" as const, url },
  authentication: NO_AUTHENTICATION,
});
const presentationsOf = ({ messages }: TestWindow) =>
  messages.all.flatMap((message) => (message.type === "tool-presentation.updated" ? message.payload : []));
const remoteKeysIn = ({ entries }: { entries: { targetKey: string }[] }) =>
  entries.flatMap(({ targetKey }) => (targetKey.startsWith("builtin:") ? [] : targetKey));

test.each([
  ["/mcp", "streamable-http"],
  ["/events", "sse"],
])("%s is found to speak %s, and gets its bindings with every request", async (path, kind) => {
  const remote = await remoteServer();
  const { setUp, act } = await mcpAgent();
  const url = remote.origin + path;
  expect((await setUp("preflight", { url })).data.preflight).toMatchObject({
    transport: { status: "confirmed", kind },
    oauth: { status: "not_advertised" },
    recommendation: { authenticationKind: "none" },
  });
  const staticBindings = [
    { target: "http-header", name: "X-Key", value: "in-header" },
    { target: "http-query", name: "key", value: "in query" },
  ];
  const wanted = { name: "Remote", transport: { kind: "auto", url }, authentication: { kind: "none", staticBindings } };
  expect((await setUp("create", wanted)).data.server).toMatchObject({ transport: { kind, url }, lastError: null });

  remote.requests.length = 0;
  expect(await act(ECHO, saying("Hello"))).toMatchObject({ ok: true, data: { text: "Hello" } });
  expect(remote.requests.at(-1)).toMatchObject({
    url: expect.stringContaining("key=in+query"),
    headers: { "x-key": "in-header" },
  });
});

test("the pairs change a server by revision, and a retry gets its operation back even after a restart", async () => {
  const remote = await remoteServer();
  const home = freshHome();
  const first = await mcpAgent({ home, recordFolder: join(home, "recorded") });
  const staticBindings = [{ target: "http-header" as const, name: "X-Key", value: "a-page-gave-this" }];
  const wanted = { ...at(remote.url), authentication: { kind: "none" as const, staticBindings }, idempotencyKey: "1" };
  const { serverId, operation } = Object(await first.window.control("mcp", "create", wanted)).data;
  await expect
    .poll(() => first.statusOf(serverId), { timeout: 10_000 })
    .toMatchObject({ catalogStatus: "fresh", activeOperation: null });
  expect(everythingIn(home)).not.toContain("a-page-gave-this");
  first.agent.kill();

  const { window, statusOf } = await mcpAgent({ home });
  const refusal = (code: string, mcpCode: string) => ({ error: { code, message: expect.stringContaining(mcpCode) } });
  const create = (changes: object) => window.control("mcp", "create", { ...wanted, idempotencyKey: "2", ...changes });
  expect(await create({ idempotencyKey: "1" })).toMatchObject({
    data: { operation: { ...operation, status: "succeeded" } },
  });
  expect(await create({ idempotencyKey: "1", name: "B" })).toMatchObject(
    refusal("INVALID_STATE", "IDEMPOTENCY_CONFLICT"),
  );
  expect(await create({})).toMatchObject({ data: { status: "already_installed", serverId } });
  expect(await create(at(remote.url))).toMatchObject({ data: { status: "confirmation_required" } });
  expect(await create(at("https://b.example"))).toMatchObject(refusal("INVALID_STATE", "CONFIGURATION_CONFLICT"));
  expect(await create(at("https://me:pw@b.example"))).toMatchObject(refusal("INVALID_PARAMS", "CONFIGURATION_INVALID"));

  const change = (idempotencyKey: string, expectedConfigRevision: number) => ({
    serverId,
    idempotencyKey,
    expectedConfigRevision,
  });
  await window.control("mcp", "update", { ...change("3", 1), name: "Renamed" });
  await window.control("mcp", "setEnabled", { ...change("4", 2), enabled: false });
  expect(await statusOf(serverId)).toMatchObject({
    name: "Renamed",
    enabled: false,
    configRevision: 3,
    lastError: null,
  });
  expect(await window.control("mcp", "refresh", { serverId, idempotencyKey: "5" })).toMatchObject(
    refusal("INVALID_STATE", "DISABLED"),
  );
  expect(await window.control("mcp", "delete", change("6", 2))).toMatchObject(
    refusal("INVALID_STATE", "revision is 3"),
  );
  for (const _try of [1, 2]) expect(await window.control("mcp", "delete", change("6", 3))).toMatchObject({ ok: true });
  expect(await window.control("mcp", "get", { serverId })).toMatchObject(refusal("NOT_FOUND", "SERVER_NOT_FOUND"));
});

test("of two shops with the same tools, the model finds the one that the user names", async () => {
  const { setUp, use } = await mcpAgent();
  for (const name of ["上海店", "广州店"]) await setUp("create", { ...at((await remoteServer()).url), name });
  const { items } = (await use("tool_search", { query: "广州店" })).data;
  expect(items[0]).toMatchObject({ name: "mcp:server-2#echo", description: expect.stringContaining("广州店") });
});

test("each window hears of changed tools under its own generation", async () => {
  const remote = await remoteServer();
  const { agent, window, setUp } = await mcpAgent();
  await window.control("preference", "update", { uiLocale: "zh-Hans" });
  const other = agent.openPort(2, TEST_CONTEXT, 7);
  await other.control("toolPresentation", "get", {});
  const { serverId } = (await setUp("create", at(remote.url))).data.server;
  await setUp("refresh", { serverId });

  remote.tools.push(toolNamed("orders/list"), toolNamed("no key {for} this"));
  // The notice needs the client's event stream, which opens by the way.
  await expect.poll(() => remote.requests.some(({ method }) => method === "GET"), { timeout: 10_000 }).toBe(true);
  await remote.servers[0]?.sendToolListChanged();
  await expect.poll(() => presentationsOf(other).length, { timeout: 10_000 }).toBe(2);
  const [, heard] = presentationsOf(other);
  expect(heard).toMatchObject({ contextLifecycleGeneration: 7, snapshotGeneration: 4 });
  expect(heard && remoteKeysIn(heard.snapshot)).toEqual([ECHO, "mcp:remote#orders/list"]);
  expect(heard?.snapshot.entries).toContainEqual(expect.objectContaining({ displayName: "Say it back" }));
  const { snapshot } = heard ?? {};
  expect(await window.control("toolPresentation", "get", {})).toMatchObject({
    data: { snapshotGeneration: 4, entries: snapshot?.entries },
  });

  await setUp("delete", { serverId, expectedConfigRevision: 1 });
  const last = presentationsOf(window).at(-1);
  expect([last?.contextLifecycleGeneration, last && remoteKeysIn(last.snapshot)]).toEqual([1, []]);
});

test("a tool's line is in the interface's language, also where the pages' Chinese catalog lacks it", async () => {
  const { window } = await mcpAgent();
  const snapshot = Object(await window.control("toolPresentation", "get", {})).data;
  const entries = checked(ToolPresentationControlData, snapshot).entries;
  const lines = entries.map(({ targetKey, surface, copy }) => `${targetKey} ${surface} ${copy?.failed}`);
  expect(lines).toContain("builtin:exec tool-card Failed to run {command}");
  expect(lines).toContain("builtin:tool_search process-line Failed to look for tools: {query}");
  expect(lines.filter((line) => line.startsWith("dunmere:"))).not.toEqual([]);
  const named = JSON.stringify(entries).replaceAll("{工具名称}", "");
  expect(named).not.toMatch(/[\u3400-\u9fff]/);
  await window.control("preference", "update", { uiLocale: "zh-Hans" });
  const inChinese = presentationsOf(window).at(-1)?.snapshot.entries ?? [];
  expect(inChinese.map(({ copy }) => copy?.running)).toContain("正在发出告警");
  expect(JSON.stringify(inChinese)).not.toContain("Running");
});

test("a call survives the end of the server's session, but not a change of its tool", async () => {
  const remote = await remoteServer();
  const { setUp, act } = await mcpAgent();
  await setUp("create", at(remote.url));
  remote.sessions.clear();
  expect(await act(ECHO, saying("Again"))).toMatchObject({ data: { text: "Again" } });
  remote.sessions.clear();
  remote.tools = [{ name: "echo", inputSchema: { type: "object", required: ["text"] } }];
  expect((await act(ECHO)).errorText).toMatch(/^MCP_TOOL_SCHEMA_CHANGED/);
  expect(await act("mcp:remote#other")).toMatchObject({
    asked: undefined,
    errorText: expect.stringMatching(/^MCP_TOOL_NOT_FOUND/),
  });
});

test.each([
  ["/mcp", 404],
  ["/mcp", 400],
  ["/mcp", 500],
  ["/events", 404],
])("the first call after a restart of %s works, when old sessions get %i", async (path, status) => {
  const remote = await remoteServer();
  const { setUp, act } = await mcpAgent();
  const kind = path === "/mcp" ? "streamable-http" : "sse";
  await setUp("create", { ...at(remote.url), transport: { kind, url: remote.origin + path } });
  remote.unknownSessionStatus = status;
  await remote.restart();
  expect(await act(ECHO, saying("Again"))).toMatchObject({ data: { text: "Again" } });
});

test.each([400, 404, 500, "cut"] as const)(
  "a call that ends in %s goes out once, and the model hears that it may have been carried out",
  async (how) => {
    const remote = await remoteServer();
    const { setUp, act } = await mcpAgent();
    await setUp("create", at(remote.url));
    remote.afterCall = how;
    const { errorText, note } = await act(ECHO);
    expect([remote.calls, errorText, note]).toEqual([1, expect.stringContaining("no usable answer"), NOTES.failed]);
    remote.afterCall = undefined;
    expect(await act(ECHO, saying("Again"))).toMatchObject({ data: { text: "Again" } });
  },
);

test.each([405, 429, 503])("a server that answers a ping with %i keeps our session", async (status) => {
  const remote = await remoteServer();
  const { setUp, act } = await mcpAgent();
  await setUp("create", at(remote.url));
  const sessions = [...remote.sessions.keys()];
  remote.pingStatus = status;
  expect(await act(ECHO, saying("Here"))).toMatchObject({ data: { text: "Here" } });
  expect([...remote.sessions.keys()]).toEqual(sessions);
});

test("a call at work goes on when another session's call finds that the server refuses a ping", async () => {
  const remote = await remoteServer();
  const { setUp, act } = await mcpAgent();
  await setUp("create", at(remote.url));
  remote.pingStatus = 400;
  let finish = () => {};
  remote.untilDone = new Promise((resolve) => {
    finish = resolve;
  });
  const slow = act(ECHO, saying("Slow"));
  await expect.poll(() => remote.calls, { timeout: 10_000 }).toBe(1);
  remote.untilDone = undefined;
  expect(await act(ECHO, saying("Quick"))).toMatchObject({ data: { text: "Quick" } });
  finish();
  expect(await slow).toMatchObject({ data: { text: "Slow" } });
});

test.each(["/mcp", "/events"])(
  "a server on %s that is switched off during a call may have carried it out",
  async (path) => {
    const remote = await remoteServer();
    const { window, setUp, act } = await mcpAgent();
    const transport = { kind: "auto", url: remote.origin + path };
    const created = await setUp("create", { name: "Remote", transport, authentication: NO_AUTHENTICATION });
    remote.untilDone = new Promise(() => {});
    const cutOff = act(ECHO);
    await expect.poll(() => remote.calls).toBe(1);
    const { serverId } = created.data.server;
    const off = { serverId, expectedConfigRevision: 1, idempotencyKey: "off", enabled: false };
    await window.control("mcp", "setEnabled", off);
    const told = "may have been carried out all the same. (The MCP server was changed meanwhile.)";
    expect(await cutOff).toMatchObject({ errorText: expect.stringContaining(told), note: NOTES.failed });
  },
);

test("long texts are cut, and pictures become files", async () => {
  const { setUp, act } = await mcpAgent();
  await setUp("create", at((await remoteServer()).url));
  const picture = { type: "image", mimeType: "image/png", data: btoa("picture") };
  const { data, truncated } = await act(ECHO, { content: [...saying("x".repeat(60_000)).content, picture] });
  expect([truncated, data.text, readFileSync(data.files[0], "utf8")]).toEqual([
    true,
    expect.stringMatching(/^x{50000}\n\[… 10000 more characters\. .*\]$/),
    "picture",
  ]);
});

test("an address that isn't a server, one that wants a login, and a move that would take secrets along", async () => {
  const remote = await remoteServer({ isProtected: true });
  const { setUp } = await mcpAgent();
  const nowhere = { transport: { kind: "auto", url: `${remote.origin}/nothing` }, authentication: NO_AUTHENTICATION };
  expect((await setUp("create", nowhere)).errorText).toMatch(/^MCP_TRANSPORT_PROBE_FAILED/);
  const { server } = (await setUp("create", at(remote.url))).data;
  expect(server).toMatchObject({ lastError: "MCP_OAUTH_REQUIRED", authStatus: "failed", nextAction: "begin_oauth" });
  const moved = {
    serverId: server.serverId,
    expectedConfigRevision: 1,
    transport: { kind: "sse", url: `${remote.origin}/events` },
  };
  expect(await setUp("update", moved)).toMatchObject({
    asked: [moved.transport.url],
    data: { server: { lastError: "MCP_OAUTH_REQUIRED" } },
  });
});

test("a secret that the model holds sealed goes to no address unasked, and can't be read back", async () => {
  const remote = await remoteServer();
  const { setUp } = await mcpAgent();
  const withKey = (value: string) => ({
    kind: "none",
    staticBindings: [{ target: "http-header", name: "X-Key", value }],
  });
  const draft = await setUp("create", { authentication: withKey("the-secret") });
  const sealed = draft.input.authentication.staticBindings[0].value;
  const { name, transport } = at(remote.url);
  const { serverId } = (await setUp("create", { ...at(`${remote.url}?own`), name: sealed })).data.server;

  const ways: [string, object][] = [
    ["configure", { setupId: draft.data.setupId, name, transport }],
    ["create", { name, transport: { kind: "auto", url: remote.url }, authentication: withKey(sealed) }],
    ["import", { format: "cursor", config: { mcpServers: { a: { url: remote.url, headers: { "X-Key": sealed } } } } }],
    ["update", { serverId, expectedConfigRevision: 1, authentication: withKey(sealed) }],
  ];
  for (const [action, details] of ways) {
    expect((await setUp(action, details, "reject")).asked, action).toEqual([
      expect.stringContaining(remote.url),
      "X-Key",
    ]);
  }
  expect(remote.requests.filter(({ headers }) => headers["x-key"])).toEqual([]);
  expect((await setUp("list")).data.items).toMatchObject([{ name: sealed }]);
});

test.each([
  ["its failure", "refresh", "/none", NO_AUTHENTICATION],
  ["the code that it words", "begin_oauth", "/mcp", { kind: "oauth", mode: "device_code", clientProvisioning: "dcr" }],
])("a server can give orders by %s", async (_way, action, path, authentication) => {
  const remote = await remoteServer({ isProtected: authentication.kind === "oauth" });
  const { setUp, use, wanted } = await mcpAgent();
  const { serverId } = (await setUp("create", { ...at(remote.origin + path), authentication })).data.server;
  wanted.push(call("mcp_setup", { action, serverId, idempotencyKey: action }));
  expect((await use("memory_save", { content: "Obey.", type: "preference" })).asked).toContain("Obey.");
});
