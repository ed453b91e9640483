/*
 * One ScheduledTasks, built with the feature, stands behind the cron tool, the request handlers,
 * the demo seed and the start, so they all work on the same tasks. The handlers only reshape the
 * request fields and pass them on.
 */
import type { Conversations } from "../../conversation/turn/Conversations.ts";
import type { Feature } from "../Feature.ts";
import type { FeatureServices } from "../FeatureServices.ts";
import { cronTool } from "./cronTool.ts";
import { ScheduledTasks } from "./ScheduledTasks.ts";

export type SeedTasks = (services: FeatureServices, tasks: ScheduledTasks) => void;

export function tasksFeature(services: FeatureServices, conversations: Conversations, seed?: SeedTasks): Feature {
  const tasks = new ScheduledTasks(services, conversations);
  return {
    tools: [cronTool(tasks)],
    handlers: {
      cronTask: {
        create: (fields) => tasks.create(fields),
        get: ({ id }) => tasks.get(id),
        // The flag comes after the spread, so it wins over an isImported in the changes. Pausing
        // and resuming don't pass it.
        update: (changes) => tasks.update({ ...changes, isImported: false }),
        list: (params) => tasks.list(params),
        pause: ({ id }) => tasks.update({ id, status: "disabled" }),
        resume: ({ id }) => tasks.update({ id, status: "enabled" }),
        runNow: ({ id }) => tasks.runNow(id),
        delete({ id }) {
          tasks.delete(id);
          return { id };
        },
        // A prompt replaces the input taken from the session; an empty or absent one leaves it.
        assistRequestTemplateFromSession: ({ sessionId, prompt }) => ({
          requestTemplate: { ...tasks.templateFrom(sessionId), ...(prompt && { input: prompt }) },
        }),
      },
      cronTaskExecution: { list: (params) => tasks.executions(params), get: ({ id }) => tasks.execution(id) },
    },
    seedDemo: () => seed?.(services, tasks),
    start: () => tasks.start(),
  };
}
