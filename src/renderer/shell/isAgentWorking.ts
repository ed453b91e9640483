/**
 * Whether a restart would cut off what the agent does. One that waits for an answer only goes on waiting. What runs was
 * changed last, so the first page of the list has it.
 */
export async function isAgentWorking(): Promise<boolean> {
  const { items } = await window.agentAPI.chat.getSessionList();
  return items.some(({ status }) => status === "in_progress");
}
