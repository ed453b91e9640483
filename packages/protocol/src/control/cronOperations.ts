/*
 * Declares the checks for scheduled tasks, their runs and the actions on both. A listed task is a
 * summary, and the full task extends it; `runNow` answers with an execution, while `pause` and
 * `resume` answer with the task. Creation and update grow from one strict set of fields, and both
 * apply the rule that ties a bound session to the session policy. New templates are checked
 * strictly, but stored ones are read back unchecked so that old tasks still open.
 */
import { ModelAvailability, ModelCapabilities } from "../chat/ModelOption.ts";
import {
  needsOneField,
  nonBlankText,
  nonNegativeInteger,
  openRecord,
  positiveInteger,
  type ReportIssue,
  strictRecord,
  textOrNull,
  withRules,
} from "../checkKit.ts";
import * as z from "../z.ts";
import { CronTaskRequestTemplate, StoredCronTaskRequestTemplate } from "./cronTemplate.ts";
import { ControlListParams, pageOf } from "./listParams.ts";
import { idAnswer, idParams, operation } from "./operation.ts";

export const CronSessionPolicy = z.enum(["new_session_per_run", "reuse_bound_session"]);
export type CronSessionPolicy = z.infer<typeof CronSessionPolicy>;
export const CronTaskStatus = z.enum(["enabled", "disabled"]);
export type CronTaskStatus = z.infer<typeof CronTaskStatus>;
export const CronTaskRuntimeStatus = z.enum(["idle", "running", "error"]);
export type CronTaskRuntimeStatus = z.infer<typeof CronTaskRuntimeStatus>;
/**
 * Limits the filter when runs are listed. The `status` of a run that is read back is plain text,
 * so a value outside this list doesn't fail an answer.
 */
export const CronExecutionStatus = z.enum([
  "queued",
  "running",
  "success",
  "failed",
  "startup_failed",
  "cancelled",
  "skipped",
]);
export type CronExecutionStatus = z.infer<typeof CronExecutionStatus>;
export const CronTriggerSource = z.enum(["schedule", "manual", "recovery", "wake_compensation"]);
export type CronTriggerSource = z.infer<typeof CronTriggerSource>;

/**
 * Made to read back incomplete data: the model may be null, absent or lack some of its fields, and
 * the template may be null.
 */
export const CronTaskSummary = openRecord({
  id: z.string(),
  name: z.string(),
  model: openRecord({
    modelRef: z.string(),
    displayName: z.string(),
    availability: ModelAvailability,
    multiplier: z.number(),
    capabilities: openRecord(ModelCapabilities.shape),
  })
    .partial()
    .nullish(),
  status: CronTaskStatus,
  runtimeStatus: CronTaskRuntimeStatus,
  cron: textOrNull,
  nextExecutionTime: textOrNull,
  lastExecutionStatus: textOrNull,
  updatedAt: z.string(),
  requestTemplate: StoredCronTaskRequestTemplate.nullable(),
});
export type CronTaskSummary = z.infer<typeof CronTaskSummary>;

/**
 * Redeclaring `requestTemplate` replaces the nullable one of the summary, so a full task must have
 * its template.
 */
export const CronTask = CronTaskSummary.extend({
  requestTemplate: StoredCronTaskRequestTemplate,
  agentId: z.string(),
  sessionPolicy: CronSessionPolicy,
  boundSessionId: textOrNull,
  lastTriggeredAt: textOrNull,
  lastError: textOrNull,
  createdAt: z.string(),
});
export type CronTask = z.infer<typeof CronTask>;

export const CronTaskExecution = openRecord({
  executionId: z.string(),
  taskId: z.string(),
  triggerSource: CronTriggerSource,
  status: z.string(),
  triggeredAt: z.string(),
  startedAt: textOrNull,
  finishedAt: textOrNull,
  durationMs: z.number().nullable(),
  summary: textOrNull,
  error: textOrNull,
  sessionId: textOrNull,
});
export type CronTaskExecution = z.infer<typeof CronTaskExecution>;

/**
 * Has no defaults of its own, because update takes these fields through `partial()` and a default
 * would then change settings the patch didn't name. Creation must state `cron`, even as null; in a
 * patch, null removes the schedule from the params' point of view, while leaving it out says
 * nothing about it.
 */
const taskFields = strictRecord({
  name: nonBlankText,
  agentId: nonBlankText.optional(),
  /** Null: no schedule, the task runs only when asked. */
  cron: nonBlankText.nullable(),
  requestTemplate: CronTaskRequestTemplate,
  sessionPolicy: CronSessionPolicy,
  modelRef: nonBlankText,
  modelDisplayName: nonBlankText.optional(),
  boundSessionId: nonBlankText.nullish(),
});

/**
 * The order of the steps matters. Creation adds the "enabled" default itself, outside the shared
 * fields. Update calls `partial()` first and adds `id` afterwards, so the id stays required while
 * the rest turns optional. An update with just an id is refused.
 */
export const cronTaskOperations = {
  create: operation(
    withRules(taskFields.extend({ status: CronTaskStatus.default("enabled") }), boundSessionFitsPolicy),
    CronTask,
  ),
  get: operation(idParams, CronTask, "NOT_FOUND"),
  update: operation(
    withRules(
      taskFields.partial().extend({ id: nonBlankText, status: CronTaskStatus.optional() }),
      needsOneField("cronTask.update requires at least one patch field"),
      boundSessionFitsPolicy,
    ),
    CronTask,
    "NOT_FOUND",
  ),
  delete: operation(idParams, idAnswer, "NOT_FOUND"),
  list: operation(
    ControlListParams.extend({
      status: CronTaskStatus.optional(),
      runtimeStatus: CronTaskRuntimeStatus.optional(),
      agentId: nonBlankText.optional(),
    }),
    pageOf(CronTaskSummary),
  ),
  runNow: operation(idParams, CronTaskExecution, "NOT_FOUND"),
  pause: operation(idParams, CronTask, "NOT_FOUND"),
  resume: operation(idParams, CronTask, "NOT_FOUND"),
  assistRequestTemplateFromSession: operation(
    strictRecord({ sessionId: nonBlankText, agentId: nonBlankText.optional(), prompt: nonBlankText.optional() }),
    openRecord({ requestTemplate: StoredCronTaskRequestTemplate }),
    "NOT_FOUND",
  ),
};

/**
 * `partial()` makes the filters and paging optional, so `{}` is sent on as `{}`. A page size that
 * is given must still be from 1 to 100.
 */
export const cronTaskExecutionOperations = {
  // No paging defaults: the calendar asks for every run of a time span at once.
  list: operation(
    strictRecord({
      page: positiveInteger,
      pageSize: positiveInteger.max(100),
      keyword: nonBlankText,
      taskId: nonBlankText,
      status: CronExecutionStatus,
      triggerSource: CronTriggerSource,
      startedAfter: nonNegativeInteger,
      startedBefore: nonNegativeInteger,
    }).partial(),
    pageOf(CronTaskExecution),
  ),
  get: operation(idParams, CronTaskExecution, "NOT_FOUND"),
};

/**
 * Serves creation and update, hence the optional fields. In an update it sees the patch alone and
 * not the stored task, so `{ id, boundSessionId: "s" }` passes whatever policy is stored.
 */
function boundSessionFitsPolicy(
  task: { sessionPolicy?: CronSessionPolicy; boundSessionId?: string | null },
  report: ReportIssue,
): void {
  // Null and undefined both count as no session: creating a task with `new_session_per_run` and
  // `boundSessionId: null` passes, and with "s" it is refused.
  if (task.sessionPolicy === "new_session_per_run" && task.boundSessionId) {
    // The path names the session field and not the policy, so a caller sees the issue at
    // `params.boundSessionId`.
    report(["boundSessionId"], "boundSessionId must be empty when sessionPolicy=new_session_per_run");
  }
}
