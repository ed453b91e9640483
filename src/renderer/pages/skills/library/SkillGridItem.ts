/*
 * Joins the listed skills with the progress of a running sync into the items of the grid, and
 * tests an item against a search.
 */
import { toTitleCase } from "#shared/toTitleCase.ts";
import type { SkillItem } from "../model/SkillItem.ts";
import type { SkillSync } from "../model/SkillSyncRuntimeState.ts";
import type { SkillSourceTab } from "../model/skillSources.ts";

/** A skill that the running sync has yet to bring. */
export interface SkillPlaceholder extends Pick<SkillItem, "name" | "title" | "description" | "source" | "command"> {
  syncCardState: "initializing";
}

/**
 * `syncCardState` tells the two kinds apart: once "initializing" is ruled out, TypeScript knows
 * that the item is a full skill.
 */
export type SkillCardItem = SkillItem & { syncCardState: "idle" | "updating" };
export type SkillGridItem = SkillCardItem | SkillPlaceholder;

/** The skills, and behind them the placeholders. */
export function withLiveSyncState(
  skills: SkillItem[],
  sources: SkillSourceTab[],
  { runtimeBySource }: SkillSync,
): SkillGridItem[] {
  const items = new Map<string, SkillGridItem>();
  for (const skill of skills) {
    const progress = runtimeBySource[skill.source]?.skills.get(skill.name);
    // An update that is still pending, or already over, leaves the card "idle".
    const isUpdating = progress?.phase === "updating" && progress.status === "active";
    items.set(`${skill.source}:${skill.name}`, { ...skill, syncCardState: isUpdating ? "updating" : "idle" });
  }
  for (const { id: source } of sources) {
    for (const name of runtimeBySource[source]?.toAdd ?? []) {
      // A skill that is already listed keeps its card, even while the plan still names it under
      // `toAdd`.
      if (items.has(`${source}:${name}`)) continue;
      const texts = { name, title: toTitleCase(name), description: "", command: `/${name}` };
      items.set(`${source}:${name}`, { ...texts, source, syncCardState: "initializing" });
    }
  }
  return [...items.values()];
}

export function matchesSearch({ title, description, command }: SkillGridItem, search: string): boolean {
  // The line breaks keep a search from matching across the end of one field and the start of the
  // next. An empty search matches everything.
  return `${title}\n${description}\n${command}`.toLowerCase().includes(search.toLowerCase());
}
