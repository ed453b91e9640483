import type { SessionScope } from "../../../shell/state/sessionScope.ts";

const keyOf = ({ accountId, companyId }: SessionScope, pluginName: string) =>
  `korvane.pluginSetupChat.${accountId}.${companyId}.${pluginName}`;

/** A flow is forgotten with the window or the company, but the agent's question in its chat waits on. */
export function rememberSetupChat(scope: SessionScope, pluginName: string, sessionId: string): void {
  try {
    localStorage.setItem(keyOf(scope, pluginName), sessionId);
  } catch (error) {
    console.warn("[plugins] a setup chat could not be remembered", error);
  }
}

/** The latest one, if it still waits for an answer. */
export async function findWaitingSetupChat(scope: SessionScope, pluginName: string): Promise<string | null> {
  const sessionId = localStorage.getItem(keyOf(scope, pluginName));
  if (!sessionId) return null;
  const detail = await window.agentAPI.chat.getSessionDetail(sessionId);
  return "status" in detail && detail.status === "waiting" && !detail.archived ? sessionId : null;
}
