/*
 * Saves a handful of sample memories for the default agent, tied to no session. One of them
 * replaces another, so those two have to be saved in order.
 */
import type { Memories } from "../../features/memory/Memories.ts";
import { DEFAULT_AGENT_ID } from "../../ground/store/agentDatabases.ts";

/** In both languages: they are saved before any window has told us its own. */
export function seedDemoMemories(memories: Memories): void {
  const fact = { type: "fact", agentId: DEFAULT_AGENT_ID, sessionId: null } as const;
  // Saved only to be replaced: the next call needs its id.
  const outdated = memories.save({ ...fact, content: "The target ACOS for kitchenware ads is 30%." });
  memories.save({ ...fact, content: "The target ACOS for kitchenware ads is 25%.", replaces: outdated.id });
  memories.save({ ...fact, content: "The main supplier needs 35 days from order to warehouse." });
  memories.save({ ...fact, content: "The weekly sales report goes to the team every Monday morning." });
  memories.save({ ...fact, content: "德国站的热销商品至少要保留六周的库存。" });
  memories.save({ ...fact, content: "旺季前两周，美国站的广告预算上调 20%。" });
  // The type comes after the spread, so it overrides the "fact" of the shared fields.
  memories.save({ ...fact, content: "Show amounts in US dollars.", type: "preference" });
}
