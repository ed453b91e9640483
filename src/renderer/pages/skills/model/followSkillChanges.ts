import type { SkillSyncEvent } from "@korvane/protocol";
import { createStore } from "zustand";
import { rereadAfterChatTurns } from "../../../chat/runtime/queries/rereadAfterChatTurns.ts";
import { rereadQueries } from "../../../shell/operations/queryClient.ts";
import { onDidChangeAppState } from "../../../shell/state/useAppStateStore.ts";
import { trackTelemetryEvent } from "../../../telemetry/trackTelemetryEvent.ts";
import { skillQueryKeys } from "../service/skillQueryKeys.ts";
import { NO_SYNC_RUN, reduceSkillSyncEvent } from "./SkillSyncRuntimeState.ts";

/** One for the window, so that a page that opens in the middle of a run knows its plan. */
export const skillSyncStore = createStore(() => NO_SYNC_RUN);

/** Keeps what the pages know of the skills true, whether or not one is open. Returns the function that stops it. */
export function followSkillChanges(): () => void {
  const stops = [
    window.agentAPI.onSkillSyncEvent(followSync),
    rereadAfterChatTurns(skillQueryKeys.all[0]),
    // A run ends without a word when its company is left, or the agent dies.
    onDidChangeAppState(
      ({ contextReady }) => contextReady,
      (isReady) => isReady || skillSyncStore.setState(NO_SYNC_RUN),
    ),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}

async function followSync(event: SkillSyncEvent): Promise<void> {
  if (event.type === "skill.sync.skill.completed" && event.status === "failed") {
    trackTelemetryEvent("skill_builtin_update_failed", { skill_id: event.skillCode, skill_source: event.appType });
  }
  // The placeholders stay until their cards are there.
  if (event.type === "skill.sync.completed") await rereadQueries(skillQueryKeys.all);
  skillSyncStore.setState((state) => reduceSkillSyncEvent(state, event));
}
