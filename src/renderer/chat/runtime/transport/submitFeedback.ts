/*
 * Sends feedback to the agent and then, if there is a context and a handler for it, passes a copy
 * on to the cloud. The agent's failure reaches the caller; a cloud failure is only logged.
 */
import type { TurnFeedbackInput } from "../../../shell/chat-environment/turnFeedback.ts";
import type { FeedbackContext, FeedbackValue } from "./ChatTransport.ts";

export type CreateFeedbackSyncHandler = () => (feedback: TurnFeedbackInput) => Promise<void>;

export interface TurnFeedback {
  sessionId: string;
  turnId: string;
  value: FeedbackValue;
  tags?: string[];
  reason?: string;
  context?: FeedbackContext;
}

/** Resolves once the agent has the feedback. The cloud's copy follows, and its failure is nobody's concern. */
export async function submitFeedback(
  chat: Window["agentAPI"]["chat"],
  createSyncHandler: CreateFeedbackSyncHandler | undefined,
  { context, ...feedback }: TurnFeedback,
): Promise<void> {
  const { sessionId, turnId, value, tags, reason } = feedback;
  const { feedbackSurface, terminalStatus } = context ?? {};
  const fields = { sessionId, turnId, feedbackSurface, terminalStatus, tagCount: tags?.length ?? 0 };
  const warn = (what: string, error: unknown, more?: object) =>
    console.warn(`[feedback] ${what}`, { ...fields, ...more, errorType: errorTypeOf(error) });

  let sync: ReturnType<CreateFeedbackSyncHandler> | undefined;
  try {
    // Made before the agent is asked. If this throws, sync stays undefined and the feedback still
    // goes to the agent.
    if (context) sync = createSyncHandler?.();
  } catch (error) {
    warn("cloud sync setup failed", error);
  }

  console.info("[feedback] request", { ...fields, value });
  try {
    await chat.submitFeedback(sessionId, turnId, value, tags, reason);
  } catch (error) {
    warn("result error", error, { value });
    // Thrown again so that the caller learns of it, which also means that the cloud gets no copy.
    throw error;
  }
  console.info("[feedback] result ok", { sessionId, turnId, value });
  if (!sync || !context) return;
  // Not awaited, so the caller doesn't wait for the cloud. Starting from a resolved promise sends
  // even a synchronous throw of sync to the catch.
  Promise.resolve({ ...feedback, ...context })
    .then(sync)
    .catch((error) => warn("cloud sync failed", error));
}

function errorTypeOf(error: unknown): string {
  return error instanceof Error ? error.name : typeof error;
}
