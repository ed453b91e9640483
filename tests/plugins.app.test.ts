import { answerFieldsFor, chatRequest, pluginSetupRequest, usualAnswersTo } from "@korvane/agent-core/testing";
import type { ChatEventMessage, PluginLifecycleEvent } from "@korvane/protocol";
import { expect, test, vi } from "vitest";
import { launchKorvane } from "./launchKorvane.ts";
import { reportedCodes } from "./processWatching.ts";

const SKILL = "feishu-cli-setup-crossplatform";
const patiently = { timeout: 30_000 };

test("Lark goes from installing over its authorization to connected, and the page hears each step", async () => {
  const app = await launchKorvane({ signIn: true, env: { KORVANE_AGENT_SPEED: "0.02" } });
  const { page } = app;
  const control = (resource: string, action: string, params: object) =>
    page.call("agentAPI.control", { resource, action, params });
  const lark = (action: string, params = {}) => control("plugin", action, { name: "lark", ...params });
  const envelopes = (): Promise<ChatEventMessage[]> => page.heard("agentAPI.chat.onEvent");
  const steps = async () => {
    const heard: { event: PluginLifecycleEvent }[] = await page.heard("agentAPI.onPluginEvent");
    return heard.map(({ event }) => `${event.type} ${event.state}`);
  };
  await expect.poll(() => page.call("agentAPI.getPortHealth"), patiently).toMatchObject({ connected: true });
  await Promise.all([envelopes(), steps()]);

  expect(await lark("installPreflight")).toMatchObject({ data: { outcome: "requires_agent_chat" } });
  expect(await control("skill", "get", { name: SKILL, scope: "frontend" })).toMatchObject({ ok: true });
  await lark("state", { state: "installing" });
  await page.call("agentAPI.chat.request", pluginSetupRequest(SKILL, "Install the Lark plugin"));
  const isQuestion = ({ event }: ChatEventMessage) => event.type === "WAITING_REQUESTED";
  const asked = await vi.waitUntil(async () => (await envelopes()).find(isQuestion), patiently);
  const untilAsked = ["plugin.state_changed installing", "plugin.state_changed pending_auth"];
  await expect.poll(steps, patiently).toEqual(untilAsked);

  const answer = chatRequest(null, { ...answerFieldsFor(asked), answers: usualAnswersTo(asked) });
  await page.call("agentAPI.chat.request", answer);
  await expect.poll(steps, patiently).toEqual([...untilAsked, "plugin.installed installed"]);
  expect(await lark("checkHealth")).toMatchObject({ data: { healthy: true } });
  expect(await lark("setUserProfile")).toMatchObject({ data: { userName: "Ann Lee" } });
  expect(await control("skill", "list", { scope: "plugin:lark" })).toHaveProperty("data.length", 3);
  expect(reportedCodes(app)).toEqual([]);
}, 120_000);
