import { once } from "node:events";
import { existsSync, readFileSync, statSync } from "node:fs";
import { createServer, type ServerResponse } from "node:http";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { ACME, hostAgent } from "./hostedAgent.fixture.ts";
import { LOAD_ERROR } from "./playedAgent.fixture.ts";

type Hosted = Awaited<ReturnType<typeof hostAgent>>;

const LISTENER = { type: "http.listener", host: "127.0.0.1", port: 4321 };
const forkedWith = ({ fork }: Hosted, variable: string) => fork.mock.calls.map(([, { env }]) => env[variable]);
const descriptorPath = ({ paths }: Hosted) => join(paths.korvaneHome, "dev", "langgraph-agent-http.json");

test("restarts run one at a time, and those asked for meanwhile follow as one with the newest tag", async () => {
  const hosted = await hostAgent();
  const { agent, page, exit, broadcasts } = hosted;
  await agent().start();
  agent().obeysShutdown = false;
  for (const tag of ["first", "second", "third"]) await page.raw("test-tag:set-and-restart", [tag]);
  expect(forkedWith(hosted, "KORVANE_TEST_TAG")).toEqual([undefined]);
  expect(await page.call("agentAPI.getContextState")).toMatchObject({
    state: "stopped",
    contextLifecycleGeneration: 0,
  });

  await exit(0);
  await agent().start();
  expect(await page.raw("test-tag:get", [])).toBe("third");
  expect(await page.call("agentAPI.getContextState")).toMatchObject({
    contextReady: true,
    contextLifecycleGeneration: 3,
  });

  await hosted.agentRef.restart();
  await page.raw("test-tag:set-and-restart", [""]);
  expect(forkedWith(hosted, "KORVANE_TEST_TAG")).toEqual([undefined, "first", "third", "third", undefined]);
  expect(new Set(forkedWith(hosted, "KORVANE_HTTP_BEARER_TOKEN")).size).toBe(5);
  expect(broadcasts("agent:gateway").filter(({ type }) => type === "graceful-exit")).toHaveLength(4);
  expect(broadcasts("test-tag:changed")).toEqual(["first", "second", "third", null]);
  expect(existsSync(hosted.paths.testTagPath)).toBe(false);
});

test("a quit during a restart waits for the old agent, and no new one is started", async () => {
  const { agent, agents, agentRef, session, pass } = await hostAgent();
  agent().obeysShutdown = false;
  void agentRef.restart();
  await pass(1000);
  session.isQuitting = true;
  const onStopped = vi.fn();
  void agentRef.restart();
  void agentRef.shutdown().then(onStopped);
  await pass(1000);
  expect(onStopped).not.toHaveBeenCalled();
  await pass(3000);
  expect([onStopped.mock.calls.length, agents.length, agentRef.current]).toEqual([1, 1, undefined]);
});

test("Retry asks an agent that answers once more, and replaces one that doesn't", async () => {
  const { agent, agents, page, pass } = await hostAgent();
  await agent().post({ type: "ready" });
  await agent().answer({ status: "failed", error: LOAD_ERROR });
  void page.call("agentAPI.retry");
  await page.call("agentAPI.getContextState");
  expect(agent().unanswered).toHaveLength(1);
  await pass(30_000);
  expect(await page.call("agentAPI.getContextState")).toMatchObject({ trouble: { kind: "unresponsive" } });
  expect(agents).toHaveLength(1);

  await page.call("agentAPI.retry");
  await agent().start();
  await page.call("agentAPI.retry");
  expect(agents).toHaveLength(2);
  expect(await page.call("agentAPI.getPortHealth")).toMatchObject({ connected: true, degraded: false });
});

test("agents that never get ready are told of until one does", async () => {
  const { agent, agents, page, pass } = await hostAgent();
  await pass(30_000);
  await pass(1000);
  expect(agents).toHaveLength(2);
  expect(await page.call("agentAPI.getContextState")).toMatchObject({ trouble: { kind: "unresponsive" } });
  await agent().start();
  expect(await page.call("agentAPI.getContextState")).not.toHaveProperty("trouble");
});

test("a running agent that hangs is told of, again where something else has settled that, until it answers", async () => {
  const { agent, page, pass, troubles } = await hostAgent();
  const waiting: ServerResponse[] = [];
  const server = createServer((_, response) => void waiting.push(response)).listen(0, "127.0.0.1");
  onTestFinished(() => void server.close().closeAllConnections());
  await once(server, "listening");
  await agent().start();
  await agent().post({ ...LISTENER, port: Object(server.address()).port });
  const trouble = async () => (await page.call("agentAPI.getContextState")).trouble?.kind;
  const untilAsked = (times: number) => expect.poll(() => waiting).toHaveLength(times);

  await pass(10_000);
  await untilAsked(1);
  await pass(10_000);
  await pass(0);
  await untilAsked(2);
  expect(await trouble()).toBeUndefined();
  await pass(10_000);
  expect(await trouble()).toBe("unresponsive");

  troubles.clear();
  await pass(10_000);
  await untilAsked(3);
  await pass(10_000);
  expect(await trouble()).toBe("unresponsive");

  await pass(10_000);
  await untilAsked(4);
  waiting.at(-1)?.end("ok");
  await expect.poll(trouble).toBeUndefined();
});

test("every agent process gets the newest identity for its error reports, and the browser bridge", async () => {
  const { host, agent, exit, pass, browserMode } = await hostAgent();
  const identity = { ...ACME, email: null, name: "Ann" };
  host.syncErrorReportIdentity({ generation: 5, identity });
  host.syncErrorReportIdentity({ generation: 3, identity: null });
  await pass(0);
  expect(agent().received.map(({ generation }) => generation)).toEqual([0, 5]);
  await exit(137);
  expect(host.getHealthWatchdogProcesses()).toEqual([]);
  await pass(1000);

  expect(agent().received).toEqual([{ type: "error-report.identity", generation: 5, identity }]);
  expect(host.getHealthWatchdogProcesses()).toEqual([{ pid: host.supervisor.getCurrentPid(), role: "agent" }]);
  expect(browserMode.attachBrowserBridgeListener).toHaveBeenCalledTimes(2);
});

test.each([
  { order: "before", messages: [LISTENER, { type: "ready" }] },
  { order: "after", messages: [{ type: "ready" }, LISTENER] },
])("a listener announced $order the ready message is handed on once both are there", async ({ messages }) => {
  const hosted = await hostAgent({ signedIn: null });
  const { agent, page, exit } = hosted;
  const { setChatConfig, clearChatConfig } = hosted.browserMode.browserServer;
  const [token] = forkedWith(hosted, "KORVANE_HTTP_BEARER_TOKEN");
  await agent().post(messages[0]);
  expect(setChatConfig).not.toHaveBeenCalled();
  await agent().post(messages[1]);
  expect(setChatConfig.mock.calls).toEqual([[{ chatServerPort: 4321, chatToken: token }]]);
  expect(await page.call("agentAPI.http.getConfig")).toEqual({ host: "127.0.0.1", port: 4321, token });
  expect(existsSync(descriptorPath(hosted))).toBe(false);

  await exit(137);
  expect(clearChatConfig).toHaveBeenCalledOnce();
  expect(await page.call("agentAPI.http.getConfig")).toBeNull();
});

test("with a sidecar the token is on disk while the agent runs, for its owner only", async () => {
  const sidecar = {
    start: vi.fn(),
    shutdown: vi.fn(),
    async syncContext() {},
    syncModel() {},
    syncErrorReportIdentity() {},
    getConfig: () => null,
    getCurrentPid: () => null,
  };
  const hosted = await hostAgent({ sidecar });
  await hosted.agent().post(LISTENER);
  await hosted.agent().start();
  expect(JSON.parse(readFileSync(descriptorPath(hosted), "utf8"))).toEqual(hosted.host.getHttpConfig());
  expect(statSync(descriptorPath(hosted)).mode & 0o777).toBe(0o600);
  expect(sidecar.start).toHaveBeenCalledOnce();

  sidecar.shutdown.mockRejectedValue(new Error("stuck"));
  await hosted.host.shutdown();
  expect([existsSync(descriptorPath(hosted)), hosted.host.supervisor.getState()]).toEqual([false, "stopped"]);
});
