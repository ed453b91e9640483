import { delay } from "es-toolkit";
import { queryClient } from "../../../shell/operations/queryClient.ts";
import { trackTelemetryEvent } from "../../../telemetry/trackTelemetryEvent.ts";
import { skillQueryKeys } from "../../skills/service/skillQueryKeys.ts";
import { skillsService } from "../../skills/service/skillsService.ts";
import type { ApplicationSkill } from "../service/applicationRecords.ts";
import { compareApplicationSkills } from "./compareApplicationSkills.ts";

/** Only with "ready" does the agent have the skills that the page shows. */
export type SkillsSyncState = "idle" | "checking" | "ready" | "refreshing" | "failed";

interface SkillsToCheck {
  appCode: string;
  skills: readonly ApplicationSkill[];
  trigger: "hash_mismatch" | "manual_retry";
  signal: AbortSignal;
  onProgress(state: "checking" | "refreshing"): void;
}

const POLL_MS = 1000;

/** Has the agent fetch an application's skills if its own differ, and resolves with how that has ended. */
export async function bringSkillsUpToDate(request: SkillsToCheck): Promise<"ready" | "failed"> {
  const { appCode, trigger, signal, onProgress } = request;
  onProgress("checking");
  const match = await compareWithAgent(request);
  if (match !== "mismatched") return match === "matched" ? "ready" : "failed";

  onProgress("refreshing");
  const startedAt = Date.now();
  trackTelemetryEvent("appstore_refresh_trigger", { target: "app", source: trigger });
  const { started } = await skillsService.triggerSkillSync({ target: "app", appCode });
  if (!started.includes(appCode) || !(await untilSynced(appCode, startedAt, signal))) return "failed";
  return (await compareWithAgent(request)) === "matched" ? "ready" : "failed";
}

/** False for a sync that has failed. A success from before says nothing about this one. */
async function untilSynced(appCode: string, startedAt: number, signal: AbortSignal): Promise<boolean> {
  for (;;) {
    const statuses = await skillsService.getSkillSyncStatuses();
    const status = statuses.find(({ source }) => source === appCode);
    if (status?.state === "failed") return false;
    if (status?.state === "success" && (status.lastSuccessAt ?? 0) >= startedAt) return true;
    await delay(POLL_MS, { signal });
  }
}

async function compareWithAgent({ appCode, skills, signal }: SkillsToCheck) {
  const held = await skillsService.listSkills(appCode);
  // The agent may serve another company by now.
  signal.throwIfAborted();
  queryClient.setQueryData(skillQueryKeys.scopedList(appCode), held);
  return compareApplicationSkills(appCode, skills, held);
}
