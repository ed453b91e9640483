/*
 * Shapes for the progress an agent reports while it works: its status and phase, the tool in use,
 * and two cards that list its work. AgentStateSnapshot gathers these into one record, while
 * StateDeltaOperation describes a single change to such a state. A session's detail holds the same
 * two cards.
 */
import { maybeText, nonBlankText, strictRecord, textOrNull } from "../checkKit.ts";
import * as z from "../z.ts";
import { ChatTurnStatus } from "./chatStates.ts";

export const StepStatus = z.enum(["pending", "running", "completed", "failed"]);
export type StepStatus = z.infer<typeof StepStatus>;

export const TodoItem = strictRecord({
  id: nonBlankText,
  subject: nonBlankText,
  description: textOrNull,
  status: z.enum(["pending", "in_progress", "completed"]),
});
export type TodoItem = z.infer<typeof TodoItem>;

/**
 * The check covers the shape alone: an id in `currentTodoId` isn't looked up in `items`.
 */
export const TodoCard = strictRecord({
  listId: nonBlankText,
  goal: nonBlankText,
  status: z.enum(["active", "completed"]),
  currentTodoId: textOrNull,
  items: z.array(TodoItem),
});
export type TodoCard = z.infer<typeof TodoCard>;

export const TaskStep = TodoItem.extend({ status: StepStatus, owner: textOrNull });
export type TaskStep = z.infer<typeof TaskStep>;
export const TaskStepCard = strictRecord({ tasks: z.array(TaskStep), currentActiveTaskId: textOrNull });
export type TaskStepCard = z.infer<typeof TaskStepCard>;

export const AgentPhase = z.enum(["reasoning", "toolCalling", "toolResultReady", "responding"]);
export type AgentPhase = z.infer<typeof AgentPhase>;

export const AgentToolState = strictRecord({
  id: nonBlankText,
  name: nonBlankText,
  status: z.enum(["calling", "completed", "failed", "cancelled"]),
});
export type AgentToolState = z.infer<typeof AgentToolState>;

/**
 * `status` must be given; the phase, the tool and both cards may each be absent or null.
 */
export const AgentStateSnapshot = strictRecord({
  status: ChatTurnStatus,
  phase: AgentPhase.nullish(),
  node: maybeText,
  task: maybeText,
  tool: AgentToolState.nullish(),
  taskStepCard: TaskStepCard.nullish(),
  /** Absent leaves the session's card as it is; null clears it. */
  todoCard: TodoCard.nullish(),
});
export type AgentStateSnapshot = z.infer<typeof AgentStateSnapshot>;

/** One JSON Patch (RFC 6902) operation on the agent's state. */
export const StateDeltaOperation = strictRecord({
  op: z.enum(["add", "remove", "replace", "move", "copy", "test"]),
  path: nonBlankText,
  from: z.string().optional(),
  value: z.unknown().optional(),
});
export type StateDeltaOperation = z.infer<typeof StateDeltaOperation>;
