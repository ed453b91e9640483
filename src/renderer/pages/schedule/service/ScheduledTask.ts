/*
 * Turns the agent's task records into the flat shapes the pages work with, and describes what the
 * editor hands back. The detail is built on top of the list item, so a field added to `toTaskItem`
 * reaches both.
 */
import type { CronSessionPolicy, CronTask, CronTaskSummary } from "@korvane/protocol";
import { pick } from "es-toolkit";
import { firstExactText } from "#shared/looseRecords.ts";
import { readTaskRequest, type TaskRequest } from "../model/TaskRequest.ts";

/** A task as the list has it. */
export interface ScheduledTaskItem
  extends Pick<
    CronTaskSummary,
    "id" | "name" | "status" | "runtimeStatus" | "cron" | "nextExecutionTime" | "lastExecutionStatus" | "updatedAt"
  > {
  /** What it asks the agent for. */
  description: string | null;
}

export interface ScheduledTaskDetail extends ScheduledTaskItem {
  request: TaskRequest;
  sessionPolicy: CronSessionPolicy;
  modelRef: string | null;
  modelDisplayName: string | null;
}

/** What the editor hands over. */
export interface ScheduledTaskForm {
  name: string;
  cron: string | null;
  request: TaskRequest;
  sessionPolicy: CronSessionPolicy;
  modelRef: string;
  modelDisplayName: string | null;
}

/**
 * Takes over only the named fields, so two items compare equal unless one of these or the
 * description differs; the list poll relies on that to spot changed tasks.
 */
export function toTaskItem(task: CronTaskSummary): ScheduledTaskItem {
  return {
    ...pick(task, ["id", "name", "status", "runtimeStatus", "cron"]),
    ...pick(task, ["nextExecutionTime", "lastExecutionStatus", "updatedAt"]),
    description: firstExactText(task.requestTemplate, "input") ?? null,
  };
}

/**
 * A task without a model gets null for both model fields.
 */
export function toTaskDetail(task: CronTask): ScheduledTaskDetail {
  return {
    ...toTaskItem(task),
    request: readTaskRequest(task.requestTemplate),
    sessionPolicy: task.sessionPolicy,
    modelRef: task.model?.modelRef ?? null,
    modelDisplayName: task.model?.displayName ?? null,
  };
}
