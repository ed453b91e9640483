/*
 * Sends the skill and skill sync requests to the agent and checks each answer against the
 * protocol's record for that action. All calls pass through `callSkillControl`. The two sync
 * functions also share a reporter that remembers which sources have failed: reading the statuses
 * marks failures, and starting a sync clears the marks of the sources it started.
 */
import {
  type Check,
  type ControlActionOf,
  type ControlCall,
  type ControlParams,
  skillOperations,
  skillSyncOperations,
} from "@korvane/protocol";
import { callAgentControl } from "../../../shell/operations/callAgentControl.ts";
import { createObservedService } from "../../../shell/operations/observeOperation.ts";
import {
  createDedupedFailureReporter,
  createOperationReport,
} from "../../../shell/operations/reportOperationFailure.ts";

/**
 * Also used when a caller passes undefined, as `useSkillDetail` may do for its source.
 */
const DEFAULT_SCOPE = "frontend";

/**
 * Keyed by resource and action with a dot between, as `callSkillControl` joins them. An action
 * without an entry goes by "SkillResponse".
 */
const SCHEMA_NAMES: Record<string, string> = {
  "skill.list": "SkillListResponse",
  "skill.get": "SkillDetailResponse",
  "skill.setEnabled": "SkillEnabledResponse",
  "skill.create": "SkillCreateResponse",
  "skill.rename": "SkillRenameResponse",
  "skill.delete": "SkillDeleteResponse",
  "skill.getAccess": "EnterpriseSkillAccessResponse",
  "skillSync.getStatus": "SkillSyncStatusResponse",
  "skillSync.sync": "SkillSyncStartResponse",
};

/**
 * One for the module, since its memory has to outlast a single call.
 */
const skillSyncFailureReporter = createDedupedFailureReporter();

/** These report a failure at once. Queries and mutations leave that to the cache: see `skillQueries.ts`. */
export const skillsService = createObservedService("skills", {
  listSkills: (scope: string = DEFAULT_SCOPE) =>
    callSkillControl({ resource: "skill", action: "list", params: { scope } }, skillOperations.list.answer),
  getEnterpriseSkillAccess: () =>
    callSkillControl({ resource: "skill", action: "getAccess", params: {} }, skillOperations.getAccess.answer),
  /** Rejects with the code NOT_FOUND for a skill that the agent doesn't have, or not yet. */
  getSkillDetail: (name: string, scope: string = DEFAULT_SCOPE) =>
    callSkillControl({ resource: "skill", action: "get", params: { name, scope } }, skillOperations.get.answer),
  setSkillEnabled: (params: ControlParams<"skill", "setEnabled">) =>
    callSkillControl({ resource: "skill", action: "setEnabled", params }, skillOperations.setEnabled.answer),
  copySkillAsPersonal: (params: ControlParams<"skill", "create">) =>
    callSkillControl({ resource: "skill", action: "create", params }, skillOperations.create.answer),
  renameSkill: (params: ControlParams<"skill", "rename">) =>
    callSkillControl({ resource: "skill", action: "rename", params }, skillOperations.rename.answer),
  deleteSkill: (name: string) =>
    callSkillControl({ resource: "skill", action: "delete", params: { name } }, skillOperations.delete.answer),
  getSkillSyncStatuses,
  triggerSkillSync,
  // Goes through `triggerSkillSync`, so that a retry clears the failure marks too.
  retryAllSkillSync: () => triggerSkillSync({ target: "all" }),
});

function callSkillControl<Resource extends "skill" | "skillSync", Action extends ControlActionOf<Resource>, Data>(
  request: ControlCall<Resource, Action>,
  record: Check<Data>,
): Promise<Data> {
  return callAgentControl(request, record, SCHEMA_NAMES[`${request.resource}.${request.action}`] ?? "SkillResponse");
}

/** A source that stays failed is reported once, however often this is asked. */
async function getSkillSyncStatuses() {
  // Taken before the await, so the report belongs to the context in which the question was asked,
  // even if that changes before the answer comes.
  const { base, keyOf } = beginSyncReport();
  const statuses = await callSkillControl(
    { resource: "skillSync", action: "getStatus", params: {} },
    skillSyncOperations.getStatus.answer,
  );
  // Sources that didn't fail are passed on as well, with false, so that one which recovers and
  // fails again counts as a new failure.
  for (const { source, state, error } of statuses) {
    skillSyncFailureReporter(keyOf(source), state === "failed", new Error(error ?? "Skill sync failed"), {
      ...base,
      stage: "final",
      code: "SKILL_SYNC_FAILED",
      context: { ...base.context, source, syncState: state, syncError: error },
    });
  }
  return statuses;
}

async function triggerSkillSync(params: ControlParams<"skillSync", "sync"> = {}) {
  const { base, keyOf } = beginSyncReport();
  const answer = await callSkillControl(
    { resource: "skillSync", action: "sync", params },
    skillSyncOperations.sync.answer,
  );
  // If this try fails too, that is a new failure.
  for (const source of answer.started) skillSyncFailureReporter(keyOf(source), false, undefined, base);
  return answer;
}

/**
 * Gives both sync functions the same key for a source, without which one couldn't clear what the
 * other marked.
 */
function beginSyncReport() {
  const base = createOperationReport("skills", "sync");
  // The context is part of the key, so the same source under another context is reported
  // separately. JSON keeps the two parts apart, whatever characters they hold.
  return { base, keyOf: (source: string) => JSON.stringify([base.context?.sourceContext, source]) };
}
