/*
 * Boils a source's sync down to the one status its heading shows. The order of the checks sets the
 * priority: a failed skill comes first, then a source without planned skills, then running updates
 * and additions.
 */
import { clamp } from "es-toolkit";
import type { Translate } from "../../../i18n/i18n.ts";
import type { SkillSync } from "../model/SkillSyncRuntimeState.ts";

export type SkillGroupSyncStatus =
  | { kind: "failed"; error?: string }
  | { kind: "updating" | "initializing"; tooltip: string; current: number; total: number }
  | { kind: "syncing"; tooltip: string }
  | { kind: "idle" };

export function resolveGroupSyncStatus(source: string, sync: SkillSync, t: Translate<"skills">): SkillGroupSyncStatus {
  const { state, error } = sync.syncBySource.get(source) ?? {};
  const { toAdd = [], toUpdate = [], skills } = sync.runtimeBySource[source] ?? {};
  const records = [...(skills?.values() ?? [])];
  const failed = records.find(({ status }) => status === "failed");
  // One failed skill is enough, even while others are still running. The source's own error fills
  // in when the skill has none.
  if (failed) return { kind: "failed", error: failed.error ?? error };

  const total = toAdd.length + toUpdate.length;
  if (total === 0) {
    if (state === "failed") return { kind: "failed", error };
    return state === "syncing" ? { kind: "syncing", tooltip: t("groupSyncingTooltip") } : { kind: "idle" };
  }
  // Skills that have started count too: with 5 planned, one done and one active, it reads 2 / 5.
  // The clamp shows 1 / 5 before the first has started and keeps records outside the plan from
  // exceeding the total.
  const progress = { total, current: clamp(records.filter(({ status }) => status !== "pending").length, 1, total) };
  if (toUpdate.length === 0) {
    return { kind: "initializing", ...progress, tooltip: t("groupInitializingTooltip", { count: total }) };
  }
  const tooltip =
    toAdd.length === 0
      ? t("groupUpdatingTooltip", { count: total })
      : t("groupUpdatingWithInitializingTooltip", { updatingCount: toUpdate.length, initializingCount: toAdd.length });
  return { kind: "updating", ...progress, tooltip };
}
