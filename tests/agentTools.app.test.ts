import { spawnSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { chatRequest, pluginSetupRequest } from "@korvane/agent-core/testing";
import type { ChatEventMessage, PluginLifecycleEvent, SkillSyncEvent } from "@korvane/protocol";
import { expect, test, vi } from "vitest";
import { answer, answerAll, connect, envelopes, patiently, run, snapshot } from "./chatInWindow.ts";
import type { Korvane } from "./launchKorvane.ts";
import { findProcess, reportedCodes } from "./processWatching.ts";
import { shareKorvane } from "./shareKorvane.ts";

const launch = shareKorvane({ env: { KORVANE_AGENT_SPEED: "0.02" } });

const LARK_SKILL = "feishu-cli-setup-crossplatform";

/** Says yes to every card, and gives the turn's calls and its last words. */
async function finish(app: Korvane, begun: ChatEventMessage) {
  const { messages } = await snapshot(app, (await answerAll(app, begun)).sessionId);
  const parts = messages.flatMap((message) => message.parts);
  const calls = parts.flatMap((part) => (part.type === "tool-call" ? `${part.toolName} ${part.status}` : []));
  return { calls, said: parts.findLast((part) => part.type === "text")?.text };
}

/** The machine has one callback port. While another application holds it no page opens, and we ask once more. */
async function untilPageWasVisited(app: Korvane): Promise<ChatEventMessage> {
  const logged = (text: string) => app.log().filter(({ message }) => message.includes(text)).length;
  for (let failures = 0; ; failures++) {
    const asked = await run(app, chatRequest("mcp auth"));
    await vi.waitUntil(() => logged("callback received") || logged("MCP OAuth navigation") > failures, patiently);
    if (logged("callback received")) return asked;
  }
}

function filesMatching(folder: string, pattern: RegExp): string[] {
  // Unlike a walk of our own, grep bears files that vanish under it.
  const { stdout } = spawnSync("grep", ["-rlsP", "--devices=skip", pattern.source, folder], { encoding: "utf8" });
  return stdout.split("\n").filter(Boolean);
}

test("an application's skill is synced after the sign-in, can be used, and goes with the authorization", async () => {
  const { page, services, signIn } = await launch();
  const events = (): Promise<SkillSyncEvent[]> => page.heard("agentAPI.onSkillSyncEvent");
  const ends = async () => (await events()).filter(({ type }) => type === "skill.sync.completed");
  const control = (resource: string, action: string, params: object) =>
    page.call("agentAPI.control", { resource, action, params });
  await events();
  // For whom nothing has been synced yet.
  await signIn({ account: "a2" });
  await expect.poll(ends, patiently).toMatchObject([{ status: "success" }]);
  const ofOurs = (await events()).filter((event) => !("skillCode" in event) || event.skillCode === "vc-order-review");
  expect(ofOurs.map(({ type }) => type.replace("skill.sync.", ""))).toEqual(
    "started plan skill.started skill.completed completed".split(" "),
  );

  await connect({ page });
  const { skills = [] } = services.state().applications.c1?.AMAZON_VC ?? {};
  expect(await control("skill", "list", { scope: "AMAZON_VC" })).toMatchObject({
    data: skills.toReversed().map(({ skillCode, sha256 }) => ({ name: skillCode, skillCode, sha256, enabled: true })),
  });
  expect(await control("skill", "list", { scope: "NOTION" })).toMatchObject({ data: [] });
  expect(await control("skill", "get", { name: "skill-creator" })).toMatchObject({ data: { source: "Korvane" } });

  await run({ page }, chatRequest("skill vc-order-review"));
  expect(JSON.stringify(await envelopes({ page }))).toContain("# Purchase order review");

  services.patchState({ applications: { c1: { AMAZON_VC: { userAppStatus: "pending_authorization" } } } });
  await control("skillSync", "sync", { target: "all" });
  await expect.poll(ends, patiently).toHaveLength(2);
  expect(await control("skill", "list", { scope: "AMAZON_VC" })).toMatchObject({ data: [] });
});

test("Lark goes from installing over its authorization to connected, and the page hears each step", async () => {
  const app = await launch();
  await app.signIn();
  const { page } = app;
  const control = (resource: string, action: string, params: object) =>
    page.call("agentAPI.control", { resource, action, params });
  const lark = (action: string, params = {}) => control("plugin", action, { name: "lark", ...params });
  const steps = async () => {
    const heard: { event: PluginLifecycleEvent }[] = await page.heard("agentAPI.onPluginEvent");
    return heard.map(({ event }) => `${event.type} ${event.state}`);
  };
  await connect(app);
  await steps();

  expect(await lark("installPreflight")).toMatchObject({ data: { outcome: "requires_agent_chat" } });
  expect(await control("skill", "get", { name: LARK_SKILL, scope: "frontend" })).toMatchObject({ ok: true });
  await lark("state", { state: "installing" });
  const asked = await run(app, pluginSetupRequest(LARK_SKILL, "Install the Lark plugin"));
  const untilAsked = ["plugin.state_changed installing", "plugin.state_changed pending_auth"];
  await expect.poll(steps, patiently).toEqual(untilAsked);

  await answer(app, asked);
  await expect.poll(steps, patiently).toEqual([...untilAsked, "plugin.installed installed"]);
  expect(await lark("checkHealth")).toMatchObject({ data: { healthy: true } });
  expect(await lark("setUserProfile")).toMatchObject({ data: { userName: "Ann Lee" } });
  expect(await control("skill", "list", { scope: "plugin:lark" })).toHaveProperty("data.length", 3);
  expect(reportedCodes(app)).toEqual([]);
}, 120_000);

test("a local and a protected MCP server are set up and called, and no process outlives a killed agent", async () => {
  const app = await launch();
  await app.signIn();
  await connect(app);
  const succeeded = (...tools: string[]) => tools.map((tool) => `${tool} succeeded`);
  const using = ["tool_search", "tool_get", "tool_action"];

  expect(await finish(app, await run(app, chatRequest("mcp")))).toEqual({
    calls: succeeded("mcp_setup", "mcp_setup", ...using),
    said: expect.stringContaining("**42**"),
  });

  const authorized = await finish(app, await untilPageWasVisited(app));
  expect(authorized.calls.slice(-6)).toEqual(succeeded("mcp_setup", "request_user_waiting", "mcp_setup", ...using));
  expect(authorized.said).toMatch(/Acme.*\*\*17\*\*/);
  expect(app.services.calls({ path: "/oauth/token" })).toMatchObject([{ status: 200 }]);
  expect(
    await app.page.call("agentAPI.control", { resource: "toolPresentation", action: "get", params: {} }),
  ).toMatchObject({
    data: {
      entries: expect.arrayContaining([
        expect.objectContaining({ targetKey: "mcp:sample-shop#check_stock" }),
        expect.objectContaining({ targetKey: "mcp:sample-orders#count_open_orders" }),
      ]),
    },
  });
  expect(reportedCodes(app)).toEqual([]);
  const codesAndTokens = /m[ct]-\d+-[\w-]{16}/;
  expect(filesMatching(app.home, codesAndTokens)).toEqual([]);
  expect(JSON.stringify(await envelopes(app))).not.toMatch(codesAndTokens);

  // This one minds neither the end of its input nor being asked to end.
  const started = join(app.home, "stubborn.pid");
  const transport = {
    kind: "stdio",
    command: "sh",
    args: ["-c", `trap "" TERM; echo $$ > ${started}; exec sleep 600`],
  };
  const params = { idempotencyKey: "1", name: "Stubborn", transport, authentication: { kind: "none" } };
  await app.page.call("agentAPI.control", { resource: "mcp", action: "create", params });
  const stubborn = await vi.waitUntil(() => existsSync(started) && Number(readFileSync(started, "utf8")), patiently);
  expect(app.allProcessIds()).toContain(stubborn);
  process.kill(Number(findProcess(app, "korvane-agent")), "SIGKILL");
  await expect.poll(() => app.allProcessIds(), patiently).not.toContain(stubborn);
}, 150_000);
