/*
 * Builds the chat functions a page uses over the agent port. Streaming is one-way: subscribe,
 * unsubscribe and cancel are sent without waiting, and whatever follows arrives through the event
 * listeners. Queries and changes instead go through askAgent, which pairs a request with its
 * answer by the fields both carry and gives up after its default of ten seconds. Changes resolve
 * with nothing and throw on an error answer, while some queries hand the error form back to the
 * caller.
 */
import type {
  AgentPortMessageOf,
  AgentPortMessageType,
  ChatCancel,
  ChatFeedbackSubmit,
  ChatSessionListGet,
  PagePortMessageOf,
  PlanReviewResolveRequest,
  SuccessForm,
} from "@korvane/protocol";
import type { Logger } from "#shared/logging/Logger.ts";
import type { AgentPortClient } from "./AgentPortClient.ts";
import { askAgent } from "./askAgent.ts";
import { createChatSenders } from "./createChatSenders.ts";
import { getTurnActionExecutions } from "./getTurnActionExecutions.ts";

type SessionListOptions = Pick<ChatSessionListGet, "cursor" | "limit" | "keyword" | "archived">;
type SnapshotRange = Pick<PagePortMessageOf<"chat-snapshot-get">, "turnLimit" | "beforeTurnId">;

/** `agentAPI.chat`: the chat stream, and the questions about sessions. */
export function createChatApi(client: AgentPortClient, getGeneration: () => number, log: Logger) {
  // Fixes the message type first, so each listener below is typed for its own message.
  const on =
    <Type extends AgentPortMessageType>(type: Type) =>
    (listener: (message: AgentPortMessageOf<Type>) => void) =>
      client.onTypedEvent(type, listener);

  return {
    ...createChatSenders(client, getGeneration),
    // The optional fields are left out when undefined, not sent as undefined. The test is against
    // undefined, so an afterSeq of 0 is still sent.
    subscribe(sessionId: string, { streamEpoch, afterSeq }: { streamEpoch?: string; afterSeq?: number } = {}): void {
      client.sendOneWay({
        type: "chat-subscribe",
        sessionId,
        ...(streamEpoch !== undefined && { streamEpoch }),
        ...(afterSeq !== undefined && { afterSeq }),
      });
    },
    unsubscribe: (sessionId: string): void => client.sendOneWay({ type: "chat-unsubscribe", sessionId }),
    cancel: (message: ChatCancel): void => client.sendOneWay(message),
    onEvent: on("chat-event"),
    onError: on("chat-error"),
    onResync: on("chat-resync-required"),
    onHistoryResult: on("chat-history-result"),
    onCancelResult: on("chat-cancel-result"),
    ...sessionQueries(client),
    getTurnActionExecutions: (turn: { sessionId: string; turnId: string }) =>
      getTurnActionExecutions(client, log, turn),
    ...sessionChanges(client),
  };
}

function sessionQueries(client: AgentPortClient) {
  type Question = PagePortMessageOf<`chat-${"session-detail" | "session-recommendation" | "context-strip"}-get`>;
  // The session id is the only thing matched besides the answer type, so two equal questions about
  // one session can both be settled by the same answer.
  const ask = <Answer extends AgentPortMessageType>(
    name: string,
    type: Question["type"],
    answer: Answer,
    sessionId: string,
  ) => askAgent(client, { name, request: { type, sessionId }, answer, matching: { sessionId } });

  return {
    /** Without a range, the whole session. */
    async getSnapshot(sessionId: string, range: SnapshotRange = {}) {
      const answer = await askAgent(client, {
        name: "getSnapshot",
        request: { ...range, type: "chat-snapshot-get", sessionId },
        answer: "chat-snapshot-result",
        matching: { sessionId },
        // Tells apart snapshots of one session with different ranges: an answer with turnLimit 20
        // does not settle a request for 50. Without a range, both fields must be undefined in the
        // answer as well. An error carries no range to compare, so it fits whichever was asked.
        fits: (given) =>
          "error" in given || (given.turnLimit === range.turnLimit && given.beforeTurnId === range.beforeTurnId),
      });
      // Here the error's bare message is thrown, not its whole record as in successOf, so the page
      // cannot read a code from it.
      if (!("error" in answer)) return answer;
      throw new Error(typeof answer.error?.message === "string" ? answer.error.message : "getSnapshot failed");
    },
    getSessionList({ cursor = null, limit = null, keyword = null, archived = null }: SessionListOptions = {}) {
      // A list belongs to no session, so a fresh id pairs each call with its own answer, even when
      // several run at once.
      const requestId = crypto.randomUUID();
      return askAgent(client, {
        name: "getSessionList",
        request: {
          type: "chat-session-list-get",
          requestId,
          cursor,
          limit,
          keyword,
          archived,
          status: null,
          projectId: null,
        },
        answer: "chat-session-list-result",
        matching: { requestId },
      });
    },
    // Resolves with the error form too, so callers must look for it; getSessionRecommendation
    // throws instead.
    getSessionDetail: (sessionId: string) =>
      ask("getSessionDetail", "chat-session-detail-get", "chat-session-detail-result", sessionId),
    getSessionRecommendation: async (sessionId: string) =>
      successOf(
        await ask(
          "getSessionRecommendation",
          "chat-session-recommendation-get",
          "chat-session-recommendation-result",
          sessionId,
        ),
      ),
    getContextStrip: (sessionId: string) =>
      ask("getContextStrip", "chat-context-strip-get", "chat-context-strip-result", sessionId),
  };
}

function sessionChanges(client: AgentPortClient) {
  type Change =
    PagePortMessageOf<`chat-${"session-title-update" | "session-archive" | "session-unarchive" | "session-delete" | "feedback-submit" | "plan-review-resolve"}`>;
  // The answer's type follows from the request's: "chat-session-archive" waits for
  // "chat-session-archive-result". A timeout only means that no answer came in time; the agent may
  // still have made the change.
  async function change(name: string, request: Change, alsoMatching: Record<string, string> = {}): Promise<void> {
    const matching = { sessionId: request.sessionId, ...alsoMatching };
    successOf(await askAgent(client, { name, request, answer: `${request.type}-result`, matching }));
  }

  return {
    updateSessionTitle: (sessionId: string, title: string) =>
      change("updateSessionTitle", { type: "chat-session-title-update", sessionId, title }),
    archiveSession: (sessionId: string) => change("archiveSession", { type: "chat-session-archive", sessionId }),
    unarchiveSession: (sessionId: string) => change("unarchiveSession", { type: "chat-session-unarchive", sessionId }),
    deleteSession: (sessionId: string) => change("deleteSession", { type: "chat-session-delete", sessionId }),
    submitFeedback(
      sessionId: string,
      turnId: string,
      value: ChatFeedbackSubmit["value"],
      tags?: ChatFeedbackSubmit["tags"],
      reason?: string,
    ) {
      // An empty reason is left out, but an empty tags array is truthy and is sent. The turnId is
      // matched as well, so feedback on two turns of one session is not confused.
      const feedback = { sessionId, turnId, value, ...(tags && { tags }), ...(reason && { reason }) };
      return change("submitFeedback", { type: "chat-feedback-submit", ...feedback }, { turnId });
    },
    resolvePlanReview: (decision: PlanReviewResolveRequest) =>
      change(
        "resolvePlanReview",
        { ...decision, type: "chat-plan-review-resolve" },
        { interactionId: decision.interactionId },
      ),
  };
}

/** The error's whole record travels as the message, so that the page can read its code back. */
function successOf<Answer extends object>(answer: Answer): SuccessForm<Answer> {
  // An error field that is present but null or undefined counts as success.
  if ("error" in answer && answer.error) throw new Error(JSON.stringify(answer.error));
  return answer as SuccessForm<Answer>;
}
