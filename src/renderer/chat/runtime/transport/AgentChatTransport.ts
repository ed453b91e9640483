/*
 * Carries the chat's calls to the agent over two parts of the window's bridge: `chat` for
 * messages, sessions and events, and the optional `control` for models, skills, preferences and
 * stopping a session. Most queries and changes run through `logExchange`, which logs the request
 * and its outcome and passes failures on. Answers that can hold an `error` are turned into
 * exceptions before they are normalized. The only state kept is two maps of pending requests by
 * session id: history calls join a pending one, snapshot calls queue behind it.
 */
import type { ChatEventMessage, ChatHistoryResult } from "@korvane/protocol";
import type { ChatTransport, TransportMember as Member, SessionListParams, SnapshotRange } from "./ChatTransport.ts";
import { type AgentControl, createModelCalls, getSkillList, setAuthorizationPreference } from "./controlCalls.ts";
import { logExchange } from "./logExchange.ts";
import { normalizeContextStrip, normalizeSessionListItem } from "./normalizeListings.ts";
import { normalizeSessionDetail } from "./normalizeSessionDetail.ts";
import { requestHistory } from "./requestHistory.ts";
import { type CreateFeedbackSyncHandler, submitFeedback } from "./submitFeedback.ts";

type AgentChat = Window["agentAPI"]["chat"];

/** The chat transport over the bridge. Whoever adds a listener removes it, so there is nothing to dispose of. */
export class AgentChatTransport implements ChatTransport {
  readonly capabilities = { canSubscribe: true };
  /**
   * These four are always present, even without `control`; calling one then rejects. The two
   * optional members further down can be undefined instead, which callers read as a feature that
   * isn't offered.
   */
  readonly getModelSelection: Member<"getModelSelection">;
  readonly listModels: Member<"listModels">;
  readonly setModel: Member<"setModel">;
  readonly setAutoMode: Member<"setAutoMode">;
  readonly setAuthorizationPreference: ChatTransport["setAuthorizationPreference"];
  readonly getTurnActionExecutions: ChatTransport["getTurnActionExecutions"];
  /**
   * Holds a session's request only while it is under way, so this is no cache: a call made after
   * the answer asks again.
   */
  private readonly pendingHistory = new Map<string, Promise<ChatHistoryResult>>();
  /**
   * Holds the last promise in each session's queue, not the one being answered: with three calls
   * waiting, it is the third.
   */
  private readonly pendingSnapshots = new Map<string, Promise<unknown>>();

  constructor(
    private readonly chat: AgentChat,
    private readonly control: AgentControl | undefined,
    private readonly options: { createFeedbackSyncHandler?: CreateFeedbackSyncHandler } = {},
  ) {
    const models = createModelCalls(control);
    this.getModelSelection = models.getModelSelection;
    this.listModels = models.listModels;
    this.setModel = models.setModel;
    this.setAutoMode = models.setAutoMode;
    // Without `control` this stays undefined rather than becoming a function that fails, so a
    // caller can test for the member before offering the choice.
    this.setAuthorizationPreference = control && ((...change) => setAuthorizationPreference(control, ...change));
    // Handed over as it is, so it is undefined here whenever the bridge doesn't have it.
    this.getTurnActionExecutions = chat.getTurnActionExecutions;
  }

  sendRequest: Member<"sendRequest"> = (request) => {
    const { sessionId, requestId, modelRef, modelDisplayName, requestedMode } = request;
    // The fields are picked by name so that the rest of the request stays out of the log. Logging
    // `request` itself would write the user's message there.
    console.info("[send] sendRequest", { sessionId, requestId, modelRef, modelDisplayName, requestedMode });
    this.chat.request(request);
  };

  /**
   * The two ways of stopping are independent: the request id goes to the chat, the session id to
   * `control`. A cancel with both takes both ways, and one with an empty request id depends on the
   * session's stop alone.
   */
  sendCancel: Member<"sendCancel"> = (cancel) => {
    // The agent takes no cancel without a request id.
    if (cancel.requestId) this.chat.cancel(cancel);
    if (!cancel.sessionId) return;
    // The run's own events tell whether it has stopped.
    this.control?.({ resource: "session", action: "stop", params: { id: cancel.sessionId } }).catch(() => {});
  };

  sendSubscribe: Member<"sendSubscribe"> = (sessionId, options = {}) => {
    console.info("[subscribe] sendSubscribe", { sessionId, ...options });
    this.chat.subscribe(sessionId, options);
  };

  sendUnsubscribe: Member<"sendUnsubscribe"> = (sessionId) => {
    console.info("[subscribe] sendUnsubscribe", { sessionId });
    this.chat.unsubscribe(sessionId);
  };

  /**
   * Calls for the same session share one promise. The key is the session id alone, so a call that
   * joins gets the answer to the first call's request, whatever else its own request says.
   */
  getHistory: Member<"getHistory"> = (request) => {
    const { sessionId } = request;
    const pending =
      this.pendingHistory.get(sessionId) ??
      requestHistory(this.chat, request).finally(() => this.pendingHistory.delete(sessionId));
    // The entry is in place before `finally` can remove it, since that callback never runs
    // synchronously. It is removed after a failure too, so a rejected request isn't handed to
    // later callers.
    this.pendingHistory.set(sessionId, pending);
    return pending;
  };

  /** One at a time for each session: answers carry no request id, so an older one would settle a newer call. */
  getSnapshot: Member<"getSnapshot"> = (sessionId, range) => {
    const ask = () => this.askForSnapshot(sessionId, range);
    // `ask` is given for both outcomes so that a failed snapshot doesn't block those behind it.
    // Without a pending entry it runs at once, in the same tick.
    const answer = this.pendingSnapshots.get(sessionId)?.then(ask, ask) ?? ask();
    this.pendingSnapshots.set(sessionId, answer);
    return answer.finally(() => {
      // Only the last in the queue may clear the entry. If A settles while B waits, the map
      // already holds B; deleting it then would let a third call C start alongside B.
      if (this.pendingSnapshots.get(sessionId) === answer) this.pendingSnapshots.delete(sessionId);
    });
  };

  getSessionList: Member<"getSessionList"> = (params = {}) => {
    // The keyword is what the user typed, so the log only gets whether there was one. The agent
    // still receives the full `params`.
    const { keyword, ...paging } = params;
    return logExchange(
      "session-list",
      "query",
      { ...paging, hasKeyword: Boolean(keyword) },
      () => this.askForSessions(params),
      ({ sessions, hasMore, nextCursor }) => ({ count: sessions.length, hasMore, nextCursor }),
    );
  };

  /**
   * `successOf` runs inside the logged exchange, so an error answer is logged as a failure and
   * rejects the call. Moved outside, it would first be logged as a result.
   */
  getSessionDetail: Member<"getSessionDetail"> = (sessionId) =>
    logExchange(
      "session-detail",
      "query",
      { sessionId },
      async () => normalizeSessionDetail(successOf("getSessionDetail", await this.chat.getSessionDetail(sessionId))),
      ({ status, waiting }) => ({ status, hasWaiting: waiting !== null }),
    );

  getSessionRecommendation: Member<"getSessionRecommendation"> = (sessionId) =>
    this.chat.getSessionRecommendation(sessionId);

  getSessionContextStrip: Member<"getSessionContextStrip"> = (sessionId) =>
    logExchange(
      "context-strip",
      "query",
      { sessionId },
      async () => normalizeContextStrip(successOf("getContextStrip", await this.chat.getContextStrip(sessionId))),
      ({ artifacts, inputFiles }) => ({ artifactCount: artifacts.length, inputFileCount: inputFiles.length }),
    );

  getSkillList: Member<"getSkillList"> = () => getSkillList(this.control);

  /**
   * The log gets the title's length in place of its text.
   */
  updateSessionTitle: Member<"updateSessionTitle"> = (sessionId, title) =>
    logExchange("session-title", "change", { sessionId, titleLength: title.length }, () =>
      this.chat.updateSessionTitle(sessionId, title),
    );

  archiveSession: Member<"archiveSession"> = (sessionId) =>
    logExchange("session-archive", "change", { sessionId }, () => this.chat.archiveSession(sessionId));

  unarchiveSession: Member<"unarchiveSession"> = (sessionId) =>
    logExchange("session-unarchive", "change", { sessionId }, () => this.chat.unarchiveSession(sessionId));

  deleteSession: Member<"deleteSession"> = (sessionId) =>
    logExchange("session-delete", "change", { sessionId }, () => this.chat.deleteSession(sessionId));

  submitFeedback: Member<"submitFeedback"> = (sessionId, turnId, value, tags, reason, context) => {
    // `reason` can hold the user's own words, so this call isn't wrapped in `logExchange` here.
    const feedback = { sessionId, turnId, value, tags, reason, context };
    return submitFeedback(this.chat, this.options.createFeedbackSyncHandler, feedback);
  };

  resolvePlanReview: Member<"resolvePlanReview"> = (request) => {
    const { sessionId, interactionId, action } = request;
    return logExchange("plan-review", "plan", { sessionId, interactionId, action }, () =>
      this.chat.resolvePlanReview(request),
    );
  };

  onChatEvent: Member<"onChatEvent"> = (listener) =>
    this.chat.onEvent((envelope) => {
      // Logging comes before the listener, so a listener that throws can't keep the failure out of
      // the log.
      logTerminalFailure(envelope);
      listener(envelope);
    });

  onChatError: Member<"onChatError"> = (listener) => this.chat.onError(listener);
  onChatResync: Member<"onChatResync"> = (listener) => this.chat.onResync(listener);
  onCancelResult: Member<"onCancelResult"> = (listener) => this.chat.onCancelResult(listener);

  /**
   * Both a first call and a queued one end up here, so each snapshot is logged when it is really
   * sent, not when it is queued. Only counts of messages and turns are logged, never their
   * content.
   */
  private askForSnapshot(sessionId: string, range: SnapshotRange | undefined) {
    return logExchange(
      "snapshot",
      "query",
      { sessionId, ...range },
      () => this.chat.getSnapshot(sessionId, range),
      ({ streamEpoch, atSeq, messages, turns }) => ({
        streamEpoch,
        atSeq,
        messageCount: messages.length,
        turnCount: turns.length,
      }),
    );
  }

  private async askForSessions(params: SessionListParams) {
    const { items, nextCursor, hasMore } = successOf("getSessionList", await this.chat.getSessionList(params));
    // Missing items count as an empty page and a missing `hasMore` as the end of the list. An
    // error answer can't be mistaken for either, because `successOf` has thrown by then.
    return { sessions: (items ?? []).map(normalizeSessionListItem), nextCursor, hasMore: hasMore ?? false };
  }
}

/** An error answer fails the call: given as an empty result, one hiccup of the agent would empty what is on screen. */
function successOf<Answer extends object>(name: string, answer: Answer): Exclude<Answer, { error: unknown }> {
  // The value is tested as well as the key: an answer such as `{ error: null }` counts as a
  // success.
  if ("error" in answer && answer.error) throw new Error(`${name} error: ${JSON.stringify(answer.error)}`);
  return answer as Exclude<Answer, { error: unknown }>;
}

function logTerminalFailure({ event, requestId, sessionId, turnId }: ChatEventMessage): void {
  if (event.type !== "RUN_CANCELLED" && event.type !== "RUN_ERROR") return;
  // For a cancelled run this is `false`, and spreading `false` into the log line below adds no
  // fields.
  const failure = event.type === "RUN_ERROR" && {
    errorCode: event.errorCode,
    errorType: event.errorType,
    retryable: event.retryable,
  };
  console.warn("[chat-event] terminal failure", { type: event.type, requestId, sessionId, turnId, ...failure });
}
