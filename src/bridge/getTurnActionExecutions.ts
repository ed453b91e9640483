/*
 * Asks the agent what one turn's operations did and returns the answer only once it has passed its
 * schema. The turn is checked first, then a request with a fresh id goes out through `askAgent`. A
 * timeout, an invalid answer and an error from the agent are each logged with the ids and the
 * elapsed time, then thrown to the caller.
 */
import {
  AgentTransportError,
  ChatTurnActionExecutionsGet,
  ChatTurnActionExecutionsResult,
  check,
  checked,
  nonBlankText,
  strictRecord,
  summarizeTurnActionExecutions,
  type TurnActionExecutions,
} from "@korvane/protocol";
import type { Logger } from "#shared/logging/Logger.ts";
import { summarizeError } from "#shared/logging/summarizeError.ts";
import type { AgentPortClient } from "./AgentPortClient.ts";
import { askAgent } from "./askAgent.ts";

const TAG = "[AgentAPI] chat-turn-action-executions";
const TurnName = strictRecord({ sessionId: nonBlankText, turnId: nonBlankText });

/** What a turn's approved operations did. The log gets counts and outcomes of it, never the content. */
export async function getTurnActionExecutions(
  client: AgentPortClient,
  log: Logger,
  turn: { sessionId: string; turnId: string },
): Promise<TurnActionExecutions> {
  const startedAt = Date.now();
  // Later steps use these checked ids, not `turn`: " s1" has become "s1" here. The fresh requestId
  // keeps two questions about the same turn apart.
  const ids = { ...checked(TurnName, turn), requestId: crypto.randomUUID() };
  const request = checked(ChatTurnActionExecutionsGet, { type: "chat-turn-action-executions-get", ...ids });
  // A function, so that the duration is measured anew for each log line.
  const context = () => ({ ...ids, durationMs: Date.now() - startedAt });
  const warn = (outcome: object) => log.warn(`${TAG}-result`, { ...context(), ...outcome });

  log.info(`${TAG}-request`, context(), request);
  const received = await askAgent(client, {
    name: "getTurnActionExecutions",
    request,
    answer: "chat-turn-action-executions-result",
    matching: ids,
    timeoutMs: 45_000,
  }).catch((error: unknown) => {
    const timedOut = error instanceof AgentTransportError && error.code === "TIMEOUT";
    warn(timedOut ? { outcome: "timeout" } : { outcome: "send_failed", errorType: summarizeError(error).errorName });
    throw error;
  });
  // Field names only, as the data must stay out of the log.
  log.info(`${TAG}-response`, context(), { fields: Object.keys(received) });

  // The schema also compares the counts: a totalCount of 1 with all others at 0 is invalid.
  const answer = check(ChatTurnActionExecutionsResult, received);
  if (!answer.ok) {
    warn({ outcome: "invalid_response" });
    throw new Error("getTurnActionExecutions received invalid response");
  }
  if ("error" in answer.value) {
    // The message goes to the caller only, the code to the log only.
    const { code, retryable, message } = answer.value.error;
    warn({ outcome: "error", errorCode: code, retryable });
    throw new Error(message);
  }
  const { sessionId, turnId, summary, data } = answer.value;
  log.info(`${TAG}-result`, { ...context(), outcome: "success", summary, digest: summarizeTurnActionExecutions(data) });
  return { sessionId, turnId, summary, data };
}
