import { pluginSetupRequest } from "@korvane/agent-core/testing";
import type { PluginLifecycleEvent } from "@korvane/protocol";
import { expect, test } from "vitest";
import { answer, connect, patiently, run } from "./chatInWindow.ts";
import { launchKorvane } from "./launchKorvane.ts";
import { reportedCodes } from "./processWatching.ts";

const SKILL = "feishu-cli-setup-crossplatform";

test("Lark goes from installing over its authorization to connected, and the page hears each step", async () => {
  const app = await launchKorvane({ signIn: true, env: { KORVANE_AGENT_SPEED: "0.02" } });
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
  expect(await control("skill", "get", { name: SKILL, scope: "frontend" })).toMatchObject({ ok: true });
  await lark("state", { state: "installing" });
  const asked = await run(app, pluginSetupRequest(SKILL, "Install the Lark plugin"));
  const untilAsked = ["plugin.state_changed installing", "plugin.state_changed pending_auth"];
  await expect.poll(steps, patiently).toEqual(untilAsked);

  await answer(app, asked);
  await expect.poll(steps, patiently).toEqual([...untilAsked, "plugin.installed installed"]);
  expect(await lark("checkHealth")).toMatchObject({ data: { healthy: true } });
  expect(await lark("setUserProfile")).toMatchObject({ data: { userName: "Ann Lee" } });
  expect(await control("skill", "list", { scope: "plugin:lark" })).toHaveProperty("data.length", 3);
  expect(reportedCodes(app)).toEqual([]);
}, 120_000);
