import type { AgentUiLocale } from "@korvane/protocol";
import type { UiLanguage } from "#shared/uiLanguage.ts";

export function toAgentUiLocale(language: UiLanguage): AgentUiLocale {
  return language === "zh-CN" ? "zh-Hans" : "en";
}

/** Tells the agent the language to answer in. "transient": it can't take that now. Rejects when it can't be reached. */
export async function updateAgentUiLocale(uiLocale: AgentUiLocale): Promise<"ok" | "transient" | "permanent"> {
  const answer = await window.agentAPI.control({ resource: "preference", action: "update", params: { uiLocale } });
  if (answer.ok) return "ok";
  return answer.error.code === "INVALID_STATE" || answer.error.code === "NOT_ALLOWED" ? "transient" : "permanent";
}
