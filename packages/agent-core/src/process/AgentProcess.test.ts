/*
 * Plays the main process and the windows against a whole agent, and judges it by the messages that
 * come back, by its exit code and by the files in its home. The usual start is `signedInAgent`,
 * which gives an agent that already serves `TEST_CONTEXT` and a window with an open port. `story`
 * reduces the line's messages to one string, so a test can pin down their order as well as their
 * content. Faults are set at the start or ordered through the HTTP listener.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { closeDatabase, openDatabaseReadOnly } from "@korvane/db";
import { createTestShell } from "@korvane/shell/testing";
import { expect, onTestFinished, test } from "vitest";
import { AgentDriver, agentInThisProcess, chatRequest, createTestAgent, TEST_CONTEXT } from "../testing/index.ts";
import { companyFolderIn, freshHome, signedInAgent } from "../testing/testAgent.fixture.ts";

const OTHER = { ...TEST_CONTEXT, companyId: "company-2" };

/** Events and answers by their names, in the order in which they came. */
const story = (agent: AgentDriver) =>
  agent.messages.all.map((message) => {
    if ("type" in message) return message.type;
    if (message.event === "supervisor.event") return message.payload.type;
    if (message.event !== "supervisor.result") return message.event;
    return message.payload.ok && "status" in message.payload.result ? message.payload.result.status : "?";
  });

test("it announces each context before it answers, and says nothing for the one it already serves", async () => {
  const { agent, window } = await signedInAgent();
  await agent.ask("switchContext", TEST_CONTEXT);
  await agent.ask("switchContext", OTHER);
  // The switch closes the ports of the context that it leaves, so this resolves without the window
  // doing anything.
  await window.closed;
  // By now the agent serves company-2, so a token meant for the first context is answered with
  // "failed", while the next one matches and gives "updated".
  await agent.ask("updateToken", { accessToken: "late", expectedContext: TEST_CONTEXT });
  await agent.ask("updateToken", { accessToken: "fresh", expectedContext: OTHER });
  await agent.ask("unloadContext");
  // Nothing is loaded any more, so the second unload answers "noop" and announces nothing.
  await agent.ask("unloadContext");
  // The steps of the skill sync aren't part of the order that is tested here, so they are taken
  // out before the comparison.
  const withoutSync = story(agent).filter((step) => !String(step).startsWith("skill.sync."));
  expect(withoutSync.join(" ")).toBe(
    "http.listener ready context.switch.ready switched noop context.switch.unloaded context.switch.ready switched " +
      "failed updated context.unload.completed unloaded noop",
  );
});

test("a store that can't be opened keeps the served context, and an id can't lead out of the home", async () => {
  const { agent, home } = await signedInAgent();
  mkdirSync(companyFolderIn(home, "company-2"));
  // The folder exists but its database file isn't one, so the switch fails while it opens the
  // store, before it has touched the context in service.
  writeFileSync(join(companyFolderIn(home, "company-2"), "store.sqlite"), "not a database, but long enough to tell");
  // The sign-in's own messages are left out of the comparison below.
  const before = story(agent).length;

  // The id ".." is refused before a folder is opened, which gives a plain "failed" without an
  // event.
  expect(await agent.ask("switchContext", { ...OTHER, companyId: ".." })).toMatchObject({
    error: { code: "INVALID_CONTEXT" },
  });
  await agent.ask("switchContext", OTHER);
  // This answer carries a phase instead of a status, so it is the "?" in the story below.
  expect(await agent.ask("getState")).toMatchObject({ phase: "ready", currentContext: TEST_CONTEXT });
  await agent.ask("unloadContext");
  // The same broken store now fails with no context to keep, so the event is
  // `context.switch.failed` and no longer `context.switch.preparing_failed`.
  await agent.ask("switchContext", OTHER);
  expect(story(agent).slice(before).join(" ")).toBe(
    "failed context.switch.preparing_failed failed ? context.unload.completed unloaded context.switch.failed failed",
  );
});

test("a store with a damaged page is named", async () => {
  const { agent, home } = await signedInAgent();
  // The store has to be closed before its file is rewritten, and with nothing loaded the next
  // switch isn't a "noop" and has no context to roll back to.
  await agent.ask("unloadContext");
  const folder = companyFolderIn(home, TEST_CONTEXT.companyId);
  const path = join(folder, "store.sqlite");
  const database = openDatabaseReadOnly(path);
  // SQLite tells on which page a table's tree begins, so the damage hits the `session` table and
  // leaves the header readable.
  const page = Number(database.prepare("SELECT rootpage FROM sqlite_schema WHERE name = 'session'").pluck().get());
  closeDatabase(database);
  // Pages count from 1 and are taken to be 4096 bytes long: root page 5 would be the bytes from
  // 16384 up to, but not including, 20480.
  writeFileSync(path, readFileSync(path).fill(0xab, (page - 1) * 4096, page * 4096));
  const { error } = Object(await agent.ask("switchContext", TEST_CONTEXT));
  // The folder in front comes from `ContextSupervisor`, since SQLite's own message names no file.
  expect(error.message).toBe(`${folder}: database disk image is malformed`);
});

test("a window's new port replaces its old one, and a port for another context is closed", async () => {
  const { agent, window } = await signedInAgent();
  // It has the window id of the port that `signedInAgent` opened, so the agent drops the earlier
  // port.
  const renewed = agent.openPort(1);
  // Both closings are the agent's doing: the first port was replaced, and the second asks for a
  // context that isn't served.
  await Promise.all([window.closed, agent.openPort(2, OTHER).closed]);
  expect(await renewed.control("boardTree", "openNode", { nodeId: "unknown" })).toMatchObject({
    error: { code: "NOT_FOUND", message: expect.stringMatching(/^NOT_FOUND: /) },
  });
  expect(await renewed.control("mcp", "list", { pageSize: 101 })).toMatchObject({ error: { code: "INVALID_PARAMS" } });
});

// Without the setting, the path for fault orders answers 404 even to the right token, and the
// later `mcp.list` succeeds. With "1" the order is taken with 204, and that call gets the played
// error.
test.each([
  { faults: undefined, orderStatus: 404, code: undefined },
  { faults: "1", orderStatus: 204, code: "NOT_ALLOWED" },
])("the listener wants its token, and takes fault orders only when allowed: $faults", async (expected) => {
  const { agent, window } = await signedInAgent({ bearerToken: "secret", faults: expected.faults });
  const origin = await agent.whenReady();
  const status = async (path: string, token: string, init?: RequestInit) =>
    (await fetch(origin + path, { ...init, headers: { authorization: `Bearer ${token}` } })).status;
  const body = JSON.stringify({ control: "mcp.list", error: { code: "NOT_ALLOWED", message: "Played" } });

  // Even the health check wants the token.
  expect([await status("/health", "wrong"), await status("/health", "secret")]).toEqual([401, 200]);
  expect(await status("/test/fault", "secret", { method: "POST", body })).toBe(expected.orderStatus);
  expect(Object(await window.control("mcp", "list", {})).error?.code).toBe(expected.code);
});

test("as a helper of the shell it obeys a shutdown and leaves no write-ahead log behind", async () => {
  const home = freshHome();
  // The agent needs the shell for its exit, and the shell needs the agent's script. The callback
  // may name `shell` before its declaration because it runs only once the agent exits.
  const agent = agentInThisProcess({ home, onExit: (code) => shell.test.exitHelper("korvane-agent", code) });
  onTestFinished(agent.kill);
  const shell = createTestShell({ helpers: { "korvane-agent": agent.script } });
  const helper = shell.processes.fork("agent.js", { serviceName: "korvane-agent", env: {}, output: "pipe" });
  // The sign-in loads a company, so there is an open store for the shutdown to close.
  await new AgentDriver(helper, shell.processes.createChannel).signIn();

  helper.postMessage({ type: "shutdown" });
  // Listening after the post is early enough, because the agent waits 20 ms before it exits.
  expect(await new Promise((resolve) => helper.on("exit", resolve))).toBe(0);
  const files = readdirSync(companyFolderIn(home)).filter((name) => name.includes("sqlite"));
  // SQLite's "-wal" and "-shm" files would pass the filter too, so the exact list shows that the
  // databases were closed properly.
  expect(files.sort()).toEqual(["checkpoints.sqlite", "store.sqlite"]);
});

test("a test can spoil the start, play a supervisor's answer, and order an exit", async () => {
  // This fault is read at the very start, so the agent ends with code 7 before it opens its
  // listener.
  expect(await createTestAgent({ home: freshHome(), faults: "exit:7" }).exited).toBe(7);
  const { agent } = await signedInAgent({ bearerToken: "secret", faults: "1" });
  const order = async (fault: object) =>
    fetch(`${await agent.whenReady()}/test/fault`, {
      method: "POST",
      headers: { authorization: "Bearer secret" },
      body: JSON.stringify(fault),
    });
  const result = { operationId: "played", status: "noop" };
  await order({ supervisor: "unloadContext", result });
  // The played answer is used up by the first question. The second reaches the supervisor, and its
  // "unloaded" shows that the context was still there; a real first unload would have left it a
  // "noop".
  expect([await agent.ask("unloadContext"), await agent.ask("unloadContext")]).toMatchObject([
    result,
    { status: "unloaded" },
  ]);
  await order({ exit: 3 });
  expect(await agent.exited).toBe(3);
});

test("a hanging agent takes nothing from a window or from the main process, not even a shutdown", async () => {
  const { agent, home, window } = await signedInAgent({ bearerToken: "secret", faults: "1" });
  const origin = await agent.whenReady();
  const headers = { authorization: "Bearer secret" };
  await fetch(`${origin}/test/fault`, { method: "POST", headers, body: JSON.stringify({ hang: true }) });
  // Counts what has arrived at either end, so a single answer or event would show.
  const heard = () => [agent.messages.all.length, window.messages.all.length];
  const before = heard();

  window.port.postMessage(chatRequest("hello"));
  // It never answers, and the question gives up when this test is long over.
  agent.ask("unloadContext").catch(() => {});
  // Goes over the raw line, as a shutdown has no answer to wait for.
  agent.line.postMessage({ type: "shutdown" });
  // The messages arrive before this request does, and a shutdown would have closed the listener.
  expect((await fetch(`${origin}/health`, { headers })).status).toBe(200);
  expect(heard()).toEqual(before);
  // A store that was closed leaves no such file, so its presence shows that the shutdown did
  // nothing.
  expect(readdirSync(companyFolderIn(home))).toContain("store.sqlite-wal");
});

test("a recording holds what went over each port, in order", async () => {
  const recordFolder = join(freshHome(), "recordings");
  const { window } = await signedInAgent({ recordFolder });
  await window.run("hello");
  const text = readFileSync(join(recordFolder, "port-1.jsonl"), "utf8");
  // The last line ends with a line break too, and without the trim an empty string would reach
  // `JSON.parse`.
  const lines = text
    .trim()
    .split("\n")
    .map((line) => JSON.parse(line));
  const isAnswer = ({ message }: { message: { event?: unknown } }) => message.event === "control.result";
  // What the agent announces by itself may come before the first answer.
  expect(lines.filter((line) => line.dir === "in" || isAnswer(line))).toMatchObject([
    { t: expect.any(Number), port: 1, dir: "in", message: { event: "control.request" } },
    { dir: "out", message: { event: "control.result" } },
    { dir: "in", message: { input: "hello" } },
  ]);
  const said = lines.filter((line) => line.dir === "out" && !isAnswer(line));
  // The remaining outgoing lines must equal what the window itself received, so the recording
  // neither loses nor reorders a message.
  expect(said.map(({ message }) => message)).toEqual(window.messages.all);
});
