/*
 * Joins the sync statuses that the agent reports with the run kept in the window's store, and
 * merges them again only when either changes.
 */
import { useMemo } from "react";
import { useStore } from "zustand";
import { useSkillSyncStatuses } from "../service/skillQueries.ts";
import { skillSyncStore } from "./followSkillChanges.ts";
import { mergeSkillSyncStatuses, type SkillSync } from "./SkillSyncRuntimeState.ts";

export function useSkillSync(): SkillSync {
  const { data: statuses } = useSkillSyncStatuses();
  const run = useStore(skillSyncStore);
  return useMemo(() => mergeSkillSyncStatuses(statuses ?? [], run), [statuses, run]);
}
