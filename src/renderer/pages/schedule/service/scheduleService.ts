/*
 * Asks the agent for tasks, runs and model checks through `ask`, and fetches templates and prompts
 * over HTTP, each with a contract for the answer. Task records are turned into the page's own
 * shapes before they leave. Paging is hidden where the whole list or a small sample is wanted,
 * while a task's run history leaves it to the caller. The service wraps all of this with
 * observation, which `scheduleCache.ts` swaps for a deferred one.
 */
import {
  type Check,
  type ControlActionOf,
  type ControlAnswer,
  type ControlParams,
  findControlOperation,
  openRecord,
  z,
} from "@korvane/protocol";
import { uniqBy } from "es-toolkit";
import { getApiClient } from "../../../shell/http/getApiClient.ts";
import { callAgentControl } from "../../../shell/operations/callAgentControl.ts";
import { annotateError } from "../../../shell/operations/errorObservations.ts";
import { createObservedService } from "../../../shell/operations/observeOperation.ts";
import { parseWithContract } from "../../../shell/operations/parseWithContract.ts";
import { monthOf } from "../../../ui-kit/date/calendarDays.ts";
import { type ScheduledTaskForm, type ScheduledTaskItem, toTaskDetail, toTaskItem } from "./ScheduledTask.ts";

const TASK_PAGE_SIZE = 100;
export const RUN_PAGE_SIZE = 50;

const TaskTemplate = openRecord({
  id: z.string(),
  name: z.string(),
  description: z.string().nullable(),
  query: z.string(),
});
export type TaskTemplate = z.infer<typeof TaskTemplate>;

const TaskGuidePrompt = openRecord({ id: z.string(), name: z.string(), icon: z.string(), query: z.string() });
export type TaskGuidePrompt = z.infer<typeof TaskGuidePrompt>;

export interface TimeSpan {
  from: Date;
  to: Date;
}

/** Each failure is reported at once. Queries and mutations leave that to the cache: see `scheduleQueries.ts`. */
export const scheduleService = createObservedService("schedule", {
  listTasks,
  getTask: async (id: string) => toTaskDetail(await ask("cronTask", "get", { id })),
  createTask: async (form: ScheduledTaskForm) => toTaskDetail(await ask("cronTask", "create", paramsOf(form))),
  /** Doesn't touch the switch, which somebody else may have turned meanwhile. */
  updateTask: async (id: string, form: ScheduledTaskForm) =>
    toTaskDetail(await ask("cronTask", "update", { id, ...paramsOf(form) })),
  // The wanted state picks the operation: true resumes, false pauses.
  switchTask: async (id: string, enabled: boolean) =>
    toTaskDetail(await ask("cronTask", enabled ? "resume" : "pause", { id })),
  deleteTask: (id: string) => ask("cronTask", "delete", { id }),
  runNow: (id: string) => ask("cronTask", "runNow", { id }),
  getExecution: (id: string) => ask("cronTaskExecution", "get", { id }),
  /** Newest first. */
  listExecutions: (taskId: string, page: number) =>
    ask("cronTaskExecution", "list", { taskId, page, pageSize: RUN_PAGE_SIZE }),
  listExecutionsInRange: async ({ from, to }: TimeSpan) =>
    (await ask("cronTaskExecution", "list", { startedAfter: from.getTime(), startedBefore: to.getTime() })).items,
  listFirstExecutionsOfDay,
  findFirstMonth,
  validateTaskModel: (modelRef: string) => ask("model", "validate", { modelRef }),
  listTemplates: () => listSuggestions("task-templates", TaskTemplate),
  listTaskGuidePrompts: () => listSuggestions("task-guide-prompts", TaskGuidePrompt),
});

async function listTasks(): Promise<ScheduledTaskItem[]> {
  const tasks: ScheduledTaskItem[] = [];
  // Ends only at the return inside. With 250 tasks it asks for three pages, as 3 * 100 covers the
  // total; an empty page also ends it, so a total that is too high can't keep it going.
  for (let page = 1; ; page++) {
    const { items, total } = await ask("cronTask", "list", { page, pageSize: TASK_PAGE_SIZE });
    tasks.push(...items.map(toTaskItem));
    // One that is made meanwhile moves another onto the next page, which then has it twice.
    if (items.length === 0 || page * TASK_PAGE_SIZE >= total) return uniqBy(tasks, ({ id }) => id);
  }
}

/** How many there were, and at least the first two. A busy day's others would take longer than all the rest of a month. */
async function listFirstExecutionsOfDay({ from, to }: TimeSpan) {
  const span = { startedAfter: from.getTime(), startedBefore: to.getTime() };
  const newest = await ask("cronTaskExecution", "list", { ...span, page: 1, pageSize: RUN_PAGE_SIZE });
  const { total } = newest;
  // Everything fitted on the first page, which saves the second call.
  if (total <= RUN_PAGE_SIZE) return { runs: newest.items, total };
  // Such that the last page doesn't hold just one.
  const pageSize = total % RUN_PAGE_SIZE === 1 ? RUN_PAGE_SIZE - 1 : RUN_PAGE_SIZE;
  // As the newest come first, the last page holds the day's earliest runs. With 120 runs, pages of
  // 50 leave 20 on page 3. With 101, that would leave 1, so pages of 49 are used, and page 3 holds
  // 3. The total is from the first call.
  const page = Math.ceil(total / pageSize);
  return { runs: (await ask("cronTaskExecution", "list", { ...span, page, pageSize })).items, total };
}

/** The first month since then in which anything ran. */
async function findFirstMonth(since: Date): Promise<Date | null> {
  // Asks month by month, one call after the other, and stops at the first hit, so the cost grows
  // with the idle months after `since`.
  for (let month = monthOf(since); month <= new Date(); month = monthOf(month, 1)) {
    // The first month is cut off at `since`, and each span ends a millisecond before the next
    // month. For 10 March it looks at 10 March up to the last millisecond of March, then at the
    // whole of April.
    const [startedAfter, startedBefore] = [Math.max(since.getTime(), month.getTime()), monthOf(month, 1).getTime() - 1];
    // Only the total matters, so a single run per page is enough.
    const { total } = await ask("cronTaskExecution", "list", { startedAfter, startedBefore, page: 1, pageSize: 1 });
    if (total > 0) return month;
  }
  // Nothing has run from `since` up to and including the current month.
  return null;
}

/**
 * The type parameters tie the parameters and the answer to the resource and action, so a wrong
 * pair fails to compile. The cast is needed because the looked-up operation doesn't carry that
 * link.
 */
function ask<Resource extends "cronTask" | "cronTaskExecution" | "model", Action extends ControlActionOf<Resource>>(
  resource: Resource,
  action: Action,
  params: ControlParams<Resource, Action>,
): Promise<ControlAnswer<Resource, Action>> {
  const answer = findControlOperation(resource, action)?.answer as Check<ControlAnswer<Resource, Action>>;
  return callAgentControl({ resource, action, params }, answer, `Schedule.${resource}.${action}.Response`);
}

/**
 * Renames `request` to the agent's `requestTemplate`. A display name that is null or empty is left
 * out instead of being sent.
 */
function paramsOf({ request, modelDisplayName, ...fields }: ScheduledTaskForm) {
  return { ...fields, requestTemplate: request, ...(modelDisplayName && { modelDisplayName }) };
}

async function listSuggestions<Item>(name: "task-templates" | "task-guide-prompts", item: Check<Item>) {
  const [schema, code] = {
    "task-templates": ["TaskTemplatesResponse", "TASK_TEMPLATES_FAILED"] as const,
    "task-guide-prompts": ["TaskGuidePromptsResponse", "TASK_GUIDE_PROMPTS_FAILED"] as const,
  }[name];
  // A refusal is a valid answer too. It has to pass the contract to be told apart from a malformed
  // one, and is then turned into an error below.
  const record = z.union([
    openRecord({ success: z.literal(true), data: z.array(item) }),
    openRecord({ success: z.literal(false) }),
  ]);
  const answer = parseWithContract(record, await getApiClient().get(`/business/api/v1/${name}`), schema);
  if (answer.success) return answer.data;
  // For "task-templates" the message reads "Failed to fetch task templates".
  const error = new Error(`Failed to fetch ${name.replaceAll("-", " ")}`);
  annotateError(error, { stage: "response", code, context: { source: "http" } });
  throw error;
}
