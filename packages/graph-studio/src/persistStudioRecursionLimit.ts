import { anyFields, checked, openRecord } from "@korvane/protocol";
import { getAssistantId } from "@langchain/langgraph-api/graph";

export const GRAPH_ID = "korvane";
/** A turn takes one step, and one more for each answer that it waits for. */
export const RECURSION_LIMIT = 100;

const Assistant = openRecord({ config: anyFields.nullish() });

/** The studio runs the graph with its assistant's settings, which the server keeps from one start to the next. */
export async function persistStudioRecursionLimit(apiUrl: string): Promise<void> {
  const address = `${apiUrl}/assistants/${getAssistantId(GRAPH_ID)}`;
  const read = await fetch(address);
  if (!read.ok) throw new Error(`Failed to read Studio assistant config: HTTP ${read.status}`);
  const config = checked(Assistant, await read.json()).config ?? {};
  if (config.recursion_limit === RECURSION_LIMIT) return;
  const written = await fetch(address, {
    method: "PATCH",
    headers: { "content-type": "application/json" },
    body: JSON.stringify({ config: { ...config, recursion_limit: RECURSION_LIMIT } }),
  });
  if (!written.ok) throw new Error(`Failed to update Studio assistant config: HTTP ${written.status}`);
}
