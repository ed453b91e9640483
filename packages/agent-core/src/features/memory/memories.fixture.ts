import { CompanyFolder } from "../../ground/store/CompanyFolder.ts";
import { CompanyStore } from "../../ground/store/CompanyStore.ts";
import { Memories, type NewMemory } from "./Memories.ts";

/** The memories of a real store, under a clock that moves a second with each look at it. */
export function memoriesIn(home: string) {
  const store = new CompanyStore(new CompanyFolder(home, { accountId: "a", companyId: "c" }));
  let seconds = 0;
  const memories = new Memories(store.sql, {
    newId: () => crypto.randomUUID(),
    timestamp: () => new Date(++seconds * 1000).toISOString(),
  });
  const save = (content: string, fields: Partial<NewMemory> = {}) =>
    memories.save({ content, type: "fact", agentId: "main", sessionId: null, ...fields });
  return { store, memories, save };
}
