/** False only when the agent says so. Any other failure rejects: it doesn't mean that the session is gone. */
export async function sessionExists(sessionId: string): Promise<boolean> {
  const detail = await window.agentAPI.chat.getSessionDetail(sessionId);
  if (!("error" in detail) || !detail.error) return true;
  if (detail.error.code === "SESSION_NOT_FOUND") return false;
  throw new Error("Session detail unavailable");
}
