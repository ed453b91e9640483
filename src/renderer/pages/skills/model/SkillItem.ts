import { PERSONAL_SOURCE, type SkillRecord } from "@korvane/protocol";
import { toTitleCase } from "#shared/toTitleCase.ts";
import { builtInSkillTexts } from "../../../i18n/builtInSkillTexts.ts";
import type { SkillSync, SourceSyncEntry } from "./SkillSyncRuntimeState.ts";
import { resolveSkillSource, type SkillSourceTab } from "./skillSources.ts";

/** A skill as the pages draw it. */
export interface SkillItem {
  name: string;
  title: string;
  description: string;
  /** For grouping and showing. */
  source: string;
  /** The source as the agent gave it. Every request about the skill sends this one. */
  controlSource: string;
  sourceLabel: string;
  /** Only a personal skill can be edited or deleted. */
  kind: "personal" | "official";
  enabled: boolean;
  syncState: SourceSyncEntry["state"];
  command: string;
  skillPath: string;
  canUseInChat: boolean;
}

export function toSkillItem(record: SkillRecord, sources: SkillSourceTab[], sync: SkillSync): SkillItem {
  const { name, description, skillPath, enabled = true } = record;
  const { id: source, label: sourceLabel } = resolveSkillSource(record.source, sources);
  const isPersonal = source === PERSONAL_SOURCE;
  const entry = sync.syncBySource.get(source) ?? sync.syncBySource.get(record.source);
  const syncState = entry?.state ?? (isPersonal ? "success" : "idle");
  return {
    name,
    title: toTitleCase(name),
    description,
    ...builtInSkillTexts(name, source),
    source,
    controlSource: record.source,
    sourceLabel,
    kind: isPersonal ? "personal" : "official",
    enabled,
    syncState,
    command: `/${name}`,
    skillPath,
    // While a run goes on, one skill's failure doesn't hold up the others.
    canUseInChat: enabled && (syncState !== "failed" || source in sync.runtimeBySource),
  };
}
