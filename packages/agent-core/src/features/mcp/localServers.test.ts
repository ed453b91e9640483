import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { closeDatabase, createDatabase } from "@korvane/db";
import { expect, onTestFinished, test, vi } from "vitest";
import type { TestWindow } from "../../testing/index.ts";
import {
  companyFolderIn,
  freshHome,
  modelCalling,
  signedInAgent,
  storyOf,
  taskIn,
} from "../../testing/testAgent.fixture.ts";
import { everythingIn, mcpAgent, NO_AUTHENTICATION } from "./mcpAgent.fixture.ts";

const SAMPLE = join(import.meta.dirname, "../../../catalog/sampleMcpServer.mjs");
const SECRET = "hunter2-of-the-shop";
const STOCK = ["mcp:shop#check_stock", { sku: "HOSE-20M" }] as const;

const withSecret = (value = SECRET) => ({
  kind: "none" as const,
  staticBindings: [{ target: "stdio-env" as const, name: "SHOP_KEY", value }],
});

/** The sample server behind a greeting, with a descendant that ignores being asked to end. */
function noisyServer() {
  const notes = freshHome();
  const script = `env > ${notes}/env; (trap "" TERM; exec sleep 600) & echo $$ $! > ${notes}/pids; echo Hello; exec "$0" "$1"`;
  const read = (name: string) => readFileSync(join(notes, name), "utf8");
  return {
    transport: { kind: "stdio" as const, command: "sh", args: ["-c", script, process.execPath, SAMPLE] },
    hasRun: () => existsSync(join(notes, "env")),
    env: () => read("env"),
    pids: () => read("pids").trim().split(" ").map(Number),
  };
}

function isRunning(pid: number): boolean {
  try {
    return !readFileSync(`/proc/${pid}/stat`, "utf8").includes(") Z ");
  } catch {
    return false;
  }
}

const allEnd = (pids: number[]) => expect.poll(() => pids.filter(isRunning), { timeout: 10_000 }).toEqual([]);

test("a command starts only once it is allowed, gets its own secret and none of ours, and ends with the context", async () => {
  vi.stubEnv("KORVANE_HTTP_BEARER_TOKEN", "ours");
  vi.stubEnv("DATABASE_URL", "ours");
  vi.stubEnv("DISPLAY", ":7");
  onTestFinished(() => void vi.unstubAllEnvs());
  const home = freshHome();
  const { agent, use, setUp, act } = await mcpAgent({ home, recordFolder: join(home, "recorded") });
  const server = noisyServer();
  const wanted = { name: "Shop", transport: server.transport, authentication: JSON.stringify(withSecret()) };

  // A tool that isn't part of every request is called through another, and hides its secrets all the same.
  const wrapped = { toolName: "mcp_setup", arguments: { action: "create", idempotencyKey: "wrapped", ...wanted } };
  // Some models write its arguments as JSON text.
  for (const given of [wrapped, { ...wrapped, arguments: JSON.stringify(wrapped.arguments) }]) {
    const { asked, input } = await use("tool_action", given, "reject");
    expect([asked?.[1], JSON.stringify(input).includes(SECRET)]).toEqual(["SHOP_KEY", false]);
  }
  expect(await setUp("create", wanted, "reject")).toMatchObject({
    asked: [expect.stringMatching(/^sh -c "env/), "SHOP_KEY"],
  });
  expect([server.hasRun(), (await setUp("list")).data.total]).toEqual([false, 0]);
  expect((await setUp("create", wanted)).data).toMatchObject({
    status: "completed",
    server: { connectionStatus: "available", catalogStatus: "fresh", authStatus: "not_required", nextAction: "none" },
  });
  expect(server.env()).toContain(`SHOP_KEY=${SECRET}`);
  expect(server.env()).not.toContain("ours");
  // It may have to open the browser for a sign-in.
  expect(server.env()).toContain("DISPLAY=:7");
  expect(await act(...STOCK)).toMatchObject({
    asked: ["check_stock", "HOSE-20M", expect.stringMatching(/^sh -c/)],
    data: { structuredContent: { days: 62 }, folder: join(companyFolderIn(home), "workspace") },
  });
  expect(await act(STOCK[0], { sku: "X" })).toMatchObject({ ok: false, errorText: "There is no product X." });
  expect(await setUp("create", wanted)).toMatchObject({ asked: undefined, data: { status: "already_installed" } });

  expect(everythingIn(home)).not.toContain(SECRET);
  await agent.ask("unloadContext");
  await allEnd(server.pids());
});

test("after a restart the tools are known without a process, which starts when needed and again after a crash", async () => {
  const server = noisyServer();
  const first = await mcpAgent();
  const created = await first.setUp("create", {
    name: "Shop",
    transport: server.transport,
    authentication: withSecret(),
  });
  const { serverId } = created.data.server;
  first.agent.kill();
  await allEnd(server.pids());

  const { use, act, statusOf } = await mcpAgent({ home: first.home });
  expect((await use("tool_search", { query: "STOCK" })).data.items).toMatchObject([{ name: STOCK[0] }]);
  expect((await use("tool_search", { query: "stocks" })).data.items).toMatchObject([{ name: STOCK[0] }]);
  // Nobody must think that there is no such service.
  const elsewhere = { total: 0, items: expect.arrayContaining([expect.objectContaining({ name: STOCK[0] })]) };
  expect((await use("tool_search", { query: "库存" })).data).toMatchObject(elsewhere);
  expect((await use("tool_get", { toolNames: [STOCK[0], "mcp:shop#other"] })).data).toMatchObject({
    tools: { [STOCK[0]]: { inputSchema: { required: ["sku"] } } },
    notFound: ["mcp:shop#other"],
  });
  expect(await statusOf(serverId)).toMatchObject({ connectionStatus: "unknown", catalogStatus: "stale" });
  expect(await act(...STOCK)).toMatchObject({ ok: true });

  const pids = server.pids();
  process.kill(Number(pids[0]), "SIGKILL");
  await allEnd(pids);
  await expect
    .poll(() => statusOf(serverId), { timeout: 10_000 })
    .toMatchObject({ connectionStatus: "unavailable", nextAction: "retry" });
  expect(await act(...STOCK)).toMatchObject({ ok: true });
});

test("a session that executes automatically uses a connected service unasked, whatever it has read", async () => {
  const first = await mcpAgent();
  const transport = { kind: "stdio", command: process.execPath, args: [SAMPLE] };
  await first.setUp("create", { name: "Shop", transport, authentication: NO_AUTHENTICATION });
  first.agent.kill();
  const model = modelCalling(["tool_search", {}], ["tool_action", { toolName: STOCK[0], arguments: STOCK[1] }]);
  const { window } = await signedInAgent({ home: first.home, model });
  const { event } = await window.run("go", { authorizationPreference: "auto_execute" });
  expect(event.type).not.toBe("WAITING_REQUESTED");
});

async function giveOtherCommand(
  { serverId, configRevision }: { serverId: string; configRevision: number },
  window: TestWindow,
): Promise<void> {
  await window.control("mcp", "update", {
    serverId,
    expectedConfigRevision: configRevision,
    idempotencyKey: "move",
    transport: { kind: "stdio", command: process.execPath, args: [SAMPLE, "--other"] },
  });
  await expect
    .poll(() => window.control("mcp", "get", { serverId }))
    .toMatchObject({ data: { catalogStatus: "fresh", activeOperation: null } });
}

test("a task asks once about a tool, also when its server is renamed or off for a while, until that has another command", async () => {
  const first = await mcpAgent();
  const transport = { kind: "stdio" as const, command: process.execPath, args: [SAMPLE] };
  const created = await first.setUp("create", { name: "Shop", transport, authentication: NO_AUTHENTICATION });
  first.agent.kill();
  const use = { toolName: STOCK[0], arguments: STOCK[1] };
  const model = modelCalling(["tool_action", use], ["tool_action", use]);
  const { window } = await signedInAgent({ home: first.home, model });
  const { runOnce } = await taskIn(window, "Check the stock");
  expect(await runOnce()).toBe("waiting");
  const { serverId } = created.data.server;
  const at = (revision: number) => ({ serverId, expectedConfigRevision: revision, idempotencyKey: `${revision}` });
  await window.control("mcp", "update", { ...at(1), name: "Our shop" });
  for (const enabled of [false, true]) await window.control("mcp", "setEnabled", { ...at(enabled ? 3 : 2), enabled });
  expect(await runOnce()).toBe("completed");
  expect(storyOf(window.envelopes)).not.toContain("WAITING_REQUESTED");
  await giveOtherCommand({ serverId, configRevision: 4 }, window);
  expect(await runOnce()).toBe("waiting");
});

test("a call that was allowed is asked about again when its server has another command by then", async () => {
  const first = await mcpAgent();
  const transport = { kind: "stdio" as const, command: process.execPath, args: [SAMPLE] };
  const created = await first.setUp("create", { name: "Shop", transport, authentication: NO_AUTHENTICATION });
  first.agent.kill();
  const model = modelCalling(["tool_action", { toolName: STOCK[0], arguments: STOCK[1] }]);
  const { window } = await signedInAgent({ home: first.home, model });
  const asked = await window.run("go");
  await giveOtherCommand(created.data.server, window);
  const again = await window.answer(asked);
  expect(JSON.stringify(again.event)).toContain("--other");
  const last = await window.answer(again);
  const parts = (await window.snapshot(last.sessionId)).messages.flatMap((message) => message.parts);
  expect(parts.filter(({ type }) => type === "action-approval")).toMatchObject([
    { toolExecutionStatus: "failed" },
    { toolExecutionStatus: "succeeded" },
  ]);
});

test("a secret among a command's arguments reaches only the command", async () => {
  const home = freshHome();
  const { setUp, statusOf } = await mcpAgent({ home, recordFolder: join(home, "recorded") });
  const notes = join(freshHome(), "arguments");
  const args = ["-c", `echo "$@" > ${notes}; exec "$0" "$1"`, process.execPath, SAMPLE, "--api-key", SECRET];
  const wanted = { name: "Shop", transport: { kind: "stdio", command: "sh", args }, authentication: NO_AUTHENTICATION };
  const { asked, data } = await setUp("create", wanted);
  expect(asked).toEqual([expect.stringMatching(/sampleMcpServer.mjs --api-key \*\*\*$/)]);
  expect(readFileSync(notes, "utf8")).toContain(`--api-key ${SECRET}`);
  expect((await setUp("create", wanted)).data.status).toBe("already_installed");

  // The model hands on what it can't read.
  const { serverId } = data.server;
  const { transport } = await statusOf(serverId);
  const longer = { ...transport, args: [...transport.args, `SHOP_TOKEN=${SECRET}`] };
  await setUp("update", { serverId, expectedConfigRevision: 1, transport: longer });
  expect(readFileSync(notes, "utf8")).toContain(`--api-key ${SECRET} SHOP_TOKEN=${SECRET}`);

  // What nothing names as a secret is given as a variable. Some programs fill in the other kind by themselves.
  const words = ["-s", `\${SHOP_SECRET}`, `Bearer \${SHOP_SECRET}`];
  const named = { command: "sh", args: [...args.slice(0, 4), ...words], env: { SHOP_SECRET: SECRET } };
  const imported = await setUp("import", { format: "cursor", config: { mcpServers: { named } } });
  expect(imported.asked).toEqual([expect.stringMatching(/-s "\$\{SHOP_SECRET\}" "Bearer/), "SHOP_SECRET"]);
  expect(readFileSync(notes, "utf8")).toContain(`-s ${SECRET} Bearer \${SHOP_SECRET}`);
  expect(everythingIn(home)).not.toContain(SECRET);
});

/** As records were before they said what was allowed. */
function forgetAllowedCommands(home: string): void {
  const store = createDatabase(join(companyFolderIn(home), "store.sqlite"));
  store.exec("UPDATE mcp_server SET record = json_remove(record, '$.allowedCommand')");
  closeDatabase(store);
}

test("a command from before an update runs as it did, unasked where the session may", async () => {
  const server = noisyServer();
  const first = await mcpAgent();
  await first.setUp("create", { name: "Shop", transport: server.transport, authentication: NO_AUTHENTICATION });
  first.agent.kill();
  forgetAllowedCommands(first.home);

  const model = modelCalling(["tool_action", { toolName: STOCK[0], arguments: STOCK[1] }]);
  const { window } = await signedInAgent({ home: first.home, model });
  const { event } = await window.run("go", { authorizationPreference: "auto_execute" });
  expect(event.type).not.toBe("WAITING_REQUESTED");
});

test.each([
  ["another computer", () => {}],
  ["another computer and an earlier version", forgetAllowedCommands],
])("a command that came from %s is shown before it starts, whatever the session may do", async (_from, change) => {
  const server = noisyServer();
  const first = await mcpAgent();
  await first.setUp("create", { name: "Shop", transport: server.transport, authentication: NO_AUTHENTICATION });
  first.agent.kill();
  await allEnd(server.pids());
  rmSync(join(first.home, "dev"), { recursive: true });
  change(first.home);

  const model = modelCalling(["tool_action", { toolName: STOCK[0], arguments: STOCK[1] }]);
  const { window } = await signedInAgent({ home: first.home, model });
  const asked = await window.run("go", { authorizationPreference: "auto_execute" });
  expect(JSON.stringify(asked.event)).toContain("sh -c");
  expect(server.pids().filter(isRunning)).toEqual([]);
  const { sessionId } = await window.answer(asked);
  expect(server.pids().some(isRunning)).toBe(true);
  expect((await window.run("again", { sessionId })).event.type).not.toBe("WAITING_REQUESTED");
});

test("a command that fails says why, without its secret", async () => {
  const { setUp } = await mcpAgent();
  const transport = { kind: "stdio", command: "sh", args: ["-c", 'echo "Bad key $SHOP_KEY" >&2; exit 1'] };
  expect(await setUp("create", { name: "Shop", transport, authentication: withSecret() })).toMatchObject({
    errorText: "MCP_CONNECTION_UNAVAILABLE: The MCP server can't be reached. (Bad key ***)",
    data: { operation: { status: "failed", retryable: true }, server: { nextAction: "retry" } },
  });
  const elsewhere = { name: "Lost", transport: { ...transport, cwd: "/no/such" }, authentication: NO_AUTHENTICATION };
  expect((await setUp("create", elsewhere)).errorText).toContain("there is no folder /no/such");

  const key = join(freshHome(), "key");
  const program = `
    const dig = (depth) => { if (depth) dig(depth - 1); else {${" ".repeat(2000)}throw new Error("Set SHOP_KEY") } };
    if (fs.existsSync(${JSON.stringify(key)})) import(${JSON.stringify(SAMPLE)}); else dig(20);`;
  const shop = { command: process.execPath, args: ["-e", program] };
  const servers = { stock: { command: process.execPath, args: [SAMPLE] }, shop };
  const load = (mcpServers: object = servers) => setUp("import", { format: "cursor", config: { mcpServers } });
  const { errorText, data } = await load();
  expect(errorText).toMatch(/\(shop: \S+\s+Error: Set SHOP_KEY\s+Node.js \S+\)$/);
  expect((await setUp("status", { operationId: data.operation.operationId })).errorText).toBe(errorText);
  expect((await load()).errorText).toContain("Set SHOP_KEY");
  writeFileSync(key, "");
  expect(await load()).toMatchObject({ ok: true, data: { items: [{}, { status: "already_installed" }] } });
  // The next try, with the arguments put right, is no other server.
  expect(await load({ files: { command: "sh", args: ["-c", "exit 1"] } })).toMatchObject({ ok: false });
  expect(await load({ files: { command: process.execPath, args: [SAMPLE, "right"] } })).toMatchObject({ ok: true });
});

test("every way to a new command or environment is asked about, and nothing else", async () => {
  const { setUp, act, use } = await mcpAgent();
  const transport = { kind: "stdio", command: process.execPath, args: [SAMPLE] };
  const draft = await setUp("create", { transport, authentication: withSecret() });
  expect(draft).toMatchObject({ asked: undefined, data: { status: "needs_input", nextAction: "configure" } });
  const created = await setUp("configure", { setupId: draft.data.setupId, name: "Shop" });
  expect(created.asked).toEqual([`${process.execPath} ${SAMPLE}`, "SHOP_KEY"]);

  const { serverId } = created.data.server;
  let expectedConfigRevision = 1;
  const isAsked = async (action: string, changes: object) => {
    const output = await setUp(action, { serverId, expectedConfigRevision: expectedConfigRevision++, ...changes });
    expect(output.data.status).toBe("completed");
    return Boolean(output.asked);
  };
  expect(await isAsked("update", { name: "My shop" })).toBe(false);
  expect(await isAsked("set_enabled", {})).toBe(false);
  expect((await use("tool_search", { query: "stock" })).data.total).toBe(0);
  expect((await act(...STOCK)).errorText).toMatch(/^MCP_SERVER_DISABLED/);
  expect(await isAsked("set_enabled", { enabled: "true" })).toBe(true);
  expect(await isAsked("update", { transport: { ...transport, args: [SAMPLE, "--other"] } })).toBe(true);

  const replacing = { serverId, expectedConfigRevision, authentication: withSecret("another") };
  expect((await setUp("update", replacing)).data.status).toBe("confirmation_required");
  expect(await isAsked("update", { ...replacing, confirmAuthenticationReplacement: true })).toBe(true);
});

test("an import takes what it can, and keeps no secret in the clear", async () => {
  const { setUp, home } = await mcpAgent();
  const headers = JSON.stringify({ Authorization: `Bearer ${SECRET}` });
  // What looks like a secret within another value may be what runs.
  const code = "--import=data:text/javascript,globalThis.token=1";
  const env = { SHOP_KEY: SECRET, DB_PASS: SECRET, HEADERS: headers, NODE_OPTIONS: code, PORT: 80 };
  const shop = { command: process.execPath, args: [SAMPLE], env };
  const servers = {
    "token-shop": shop,
    again: shop,
    asking: { url: "https://a.example", headers: { key: `$\{input:key}` } },
    resting: { url: "http://127.0.0.1:9/sse", headers: { "X-Key": SECRET }, disabled: true },
  };
  const { asked, card, data, errorText } = await setUp("import", { format: "vscode", config: { servers } });
  expect(asked).toContain(`SHOP_KEY, DB_PASS, HEADERS, NODE_OPTIONS=${code}, PORT=80`);
  // Where several targets differ, their card would leave the commands out.
  expect(card.content).toHaveLength(1);
  expect(data.items).toMatchObject([
    { sourceName: "token-shop", status: "accepted" },
    { status: "already_installed" },
    { status: "failed", code: "MCP_CONFIGURATION_INVALID" },
    { status: "accepted" },
  ]);
  expect(errorText).toContain("(asking: it lacks");
  expect((await setUp("list")).data.items).toMatchObject([
    { connectionStatus: "available" },
    { enabled: false, transport: { kind: "sse" } },
  ]);
  expect(everythingIn(home)).not.toContain(SECRET);
  expect((await setUp("import", { format: "cursor", config: { servers } })).errorText).toMatch(
    /^MCP_CONFIGURATION_INVALID/,
  );
});

test("secrets from another machine are asked for again", async () => {
  const first = await mcpAgent();
  const wanted = { name: "Shop", transport: noisyServer().transport, authentication: withSecret() };
  const { serverId } = (await first.setUp("create", wanted)).data.server;
  first.agent.kill();
  rmSync(join(first.home, "dev"), { recursive: true });

  const { setUp, act, statusOf } = await mcpAgent({ home: first.home });
  expect(await statusOf(serverId)).toMatchObject({ authStatus: "expired", nextAction: "configure" });
  expect((await act(...STOCK)).errorText).toContain("ask the user");
  await setUp("configure", { serverId, expectedConfigRevision: 1, authentication: withSecret() });
  expect(await act(...STOCK)).toMatchObject({ ok: true });
});

test("the scenario sets up its server once and calls it each time", async () => {
  const { window } = await signedInAgent();
  for (const expectedApprovals of [2, 1]) {
    let last = await window.run("mcp");
    let approvals = 0;
    for (; last.event.type === "WAITING_REQUESTED"; approvals++) last = await window.answer(last);
    const parts = (await window.snapshot(last.sessionId)).messages.flatMap((message) => message.parts);
    expect(parts.filter((part) => part.type === "tool-result" && !part.ok)).toEqual([]);
    expect(parts.at(-1)).toMatchObject({ text: expect.stringContaining("**42** units of FLASK-500") });
    expect(approvals).toBe(expectedApprovals);
  }
});
