import {
  ChatRequestKind,
  ChatTurnMode,
  ChatTurnStatus,
  nonBlankText,
  openRecord,
  textOrNull,
  WaitingRequest,
  z,
} from "@korvane/protocol";
import { orNull, storedTime } from "./storedFields.ts";

export const TurnError = openRecord({
  message: z.string(),
  code: z.string(),
  type: textOrNull,
  suggestion: textOrNull,
  retryable: z.boolean(),
});
export type TurnError = z.infer<typeof TurnError>;

/** A turn as it is kept. Like a session, it bears the rows of the earlier product. */
export const Turn = openRecord({
  id: z.string(),
  sessionId: z.string(),
  logicalTurnId: z.string(),
  /** 1 for the session's first turn. */
  position: z.number().catch(0),
  status: ChatTurnStatus.catch("completed"),
  mode: ChatTurnMode.catch("default"),
  modelRef: nonBlankText.catch("auto"),
  /** Of its latest run: the answer to a waiting brings a new one. */
  requestId: z.string(),
  requestKind: ChatRequestKind.catch("user_message"),
  /** The scheduled task that set it off, in a user's place. */
  taskId: orNull(z.string()),
  userMessageId: orNull(z.string()),
  /** The plan that this turn is to carry out or, in plan mode, to revise. */
  plan: orNull(z.string()),
  startedAt: storedTime,
  runStartedAt: storedTime,
  endedAt: orNull(nonBlankText),
  /** Of the runs that are over; waiting for the user doesn't count. */
  workedMs: z.number().catch(0),
  waiting: orNull(WaitingRequest),
  error: orNull(TurnError),
  finalAssistantMessageId: orNull(z.string()),
  hasExecutions: z.boolean().catch(false),
  /** The model whose service takes no request with the last words and results of this turn. */
  endRefusedBy: orNull(nonBlankText),
});
export type Turn = z.infer<typeof Turn>;

export const isAtWork = (turn: Turn | undefined) => turn?.status === "running" || turn?.status === "waiting";
