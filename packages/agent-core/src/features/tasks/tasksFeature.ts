import type { Conversations } from "../../conversation/turn/Conversations.ts";
import type { TurnServices } from "../../conversation/turn/Run.ts";
import { seedDemoTasks } from "../../scripted/demo/tasks.ts";
import type { Feature } from "../Feature.ts";
import { cronTool } from "./cronTool.ts";
import { ScheduledTasks } from "./ScheduledTasks.ts";
import { templateFromSession } from "./templateFromSession.ts";

export function tasksFeature(services: TurnServices, conversations: Conversations): Feature {
  const tasks = new ScheduledTasks(services, conversations);
  return {
    tools: [cronTool(tasks)],
    handlers: {
      cronTask: {
        create: (fields) => tasks.create(fields),
        get: ({ id }) => tasks.get(id),
        update: (changes) => tasks.update(changes),
        list: (params) => tasks.list(params),
        pause: ({ id }) => tasks.update({ id, status: "disabled" }),
        resume: ({ id }) => tasks.update({ id, status: "enabled" }),
        runNow: ({ id }) => tasks.runNow(id),
        delete({ id }) {
          tasks.delete(id);
          return { id };
        },
        assistRequestTemplateFromSession: ({ sessionId, prompt }) => ({
          requestTemplate: { ...templateFromSession(services.store, sessionId), ...(prompt && { input: prompt }) },
        }),
      },
      cronTaskExecution: { list: (params) => tasks.executions(params), get: ({ id }) => tasks.execution(id) },
    },
    seedDemo: () => seedDemoTasks(services, tasks),
    start: () => tasks.start(),
  };
}
