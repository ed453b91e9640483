/*
 * Follows a sync run event by event and lays the result over the statuses that were read.
 * `reduceSkillSyncEvent` returns the next state without changing the old one: a plan lists the
 * skills of each source, and later events update them one at a time. `mergeSkillSyncStatuses` then
 * gives the pages a single view. When the run ends, the followed state is dropped and the statuses
 * that were read show through again.
 */
import type { SkillSyncEvent, SkillSyncStatus } from "@korvane/protocol";

/**
 * `error` accompanies the state "failed" where `stateOf` builds the entry.
 */
export type SourceSyncEntry = Pick<SkillSyncStatus, "state" | "error">;

export interface SkillSyncProgress {
  phase: "initializing" | "updating";
  status: "pending" | "active" | "success" | "failed";
  error?: string;
}

/** One source's share of a run. The skills are named by their codes. */
export interface SourceSyncRuntime {
  toAdd: string[];
  toUpdate: string[];
  skills: ReadonlyMap<string, SkillSyncProgress>;
}

export interface SkillSyncRuntimeState {
  /** Of the run that is being followed. */
  operationId: string | null;
  /** Holds over the statuses that were read. */
  bySource: Record<string, SourceSyncEntry>;
  /**
   * A source has an entry here only once a plan or a skill's event has named it.
   */
  runtimeBySource: Record<string, SourceSyncRuntime>;
}

/** All that is known of the sync: what was read, and over it what was announced since. */
export interface SkillSync extends Pick<SkillSyncRuntimeState, "runtimeBySource"> {
  syncBySource: ReadonlyMap<string, SourceSyncEntry>;
}

export const NO_SYNC_RUN: SkillSyncRuntimeState = { operationId: null, bySource: {}, runtimeBySource: {} };
/**
 * Shared by all sources that lack a plan. Its map must not be changed in place, and `progressed`
 * copies it before writing.
 */
const UNPLANNED: SourceSyncRuntime = { toAdd: [], toUpdate: [], skills: new Map() };

export function reduceSkillSyncEvent(state: SkillSyncRuntimeState, event: SkillSyncEvent): SkillSyncRuntimeState {
  // Every event but the last of a run makes its own run the followed one.
  const following = { ...state, operationId: event.operationId };
  switch (event.type) {
    case "skill.sync.started":
      // Drops the progress of the previous run but keeps `bySource`, so each source keeps its
      // state until an event replaces it.
      return { ...following, runtimeBySource: {} };
    case "skill.sync.plan":
      // Starts from `following` and adds one source after the other. A code in both lists ends up
      // as "updating", because the second loop overwrites the first. A source with two empty lists
      // counts as "success" at once.
      return event.entries.reduce<SkillSyncRuntimeState>((planned, { appType, toAdd, toUpdate }) => {
        const skills = new Map<string, SkillSyncProgress>();
        for (const code of toAdd) skills.set(code, { phase: "initializing", status: "pending" });
        for (const code of toUpdate) skills.set(code, { phase: "updating", status: "pending" });
        return withSource(planned, appType, { toAdd, toUpdate, skills }, stateOf(skills));
      }, following);
    case "skill.sync.skill.started":
      // The source goes back to "syncing" even if another of its skills has failed. The next
      // completion looks at all records again and restores the failure.
      return withSource(following, event.appType, progressed(state, event, { status: "active" }), { state: "syncing" });
    case "skill.sync.skill.completed": {
      const runtime = progressed(state, event, { status: event.status, error: event.error });
      return withSource(following, event.appType, runtime, stateOf(runtime.skills));
    }
    case "skill.sync.completed":
      // The end of a different run is ignored, and returning the same object tells React that
      // nothing has changed.
      return state.operationId === null || state.operationId === event.operationId ? NO_SYNC_RUN : state;
  }
}

export function mergeSkillSyncStatuses(statuses: SkillSyncStatus[], state: SkillSyncRuntimeState): SkillSync {
  // Pairs for the Map below, where the last entry for a key wins. If a source was read as
  // "syncing" and an event has since made it "success", it is "success".
  const read = statuses.map((status) => [status.source, status] as const);
  return {
    syncBySource: new Map([...read, ...Object.entries(state.bySource)]),
    runtimeBySource: state.runtimeBySource,
  };
}

function withSource(state: SkillSyncRuntimeState, source: string, runtime: SourceSyncRuntime, entry: SourceSyncEntry) {
  return {
    ...state,
    bySource: { ...state.bySource, [source]: entry },
    runtimeBySource: { ...state.runtimeBySource, [source]: runtime },
  };
}

function progressed(
  state: SkillSyncRuntimeState,
  { appType, skillCode }: { appType: string; skillCode: string },
  progress: Omit<SkillSyncProgress, "phase">,
): SourceSyncRuntime {
  const runtime = state.runtimeBySource[appType] ?? UNPLANNED;
  // A skill that no plan has named is taken for an update.
  const phase = runtime.skills.get(skillCode)?.phase ?? "updating";
  // The skill's record is replaced as a whole, so an error from an earlier attempt doesn't linger.
  // The Map is copied to leave the previous state intact.
  return { ...runtime, skills: new Map(runtime.skills).set(skillCode, { phase, ...progress }) };
}

function stateOf(skills: SourceSyncRuntime["skills"]): SourceSyncEntry {
  const records = [...skills.values()];
  const failed = records.find(({ status }) => status === "failed");
  if (failed) return { state: "failed", error: failed.error };
  // `every` is true for an empty map, so a source with nothing to do is done.
  return { state: records.every(({ status }) => status === "success") ? "success" : "syncing" };
}
