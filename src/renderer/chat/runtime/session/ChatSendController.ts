import {
  type ChatCancelResult,
  nextChatRequestId,
  userMessageIdOf,
  type WaitingAnswer,
  type WaitingCard,
  waitingAnswerRequestId,
} from "@korvane/protocol";
import { omit, uniq } from "es-toolkit";
import type { ChatTelemetry } from "../../chatTelemetry.ts";
import type { ChatRuntimeHandle } from "../registry/ChatRuntimeHandle.ts";
import { buildChatRequest } from "../requests/buildChatRequest.ts";
import { buildMessageDisplayText } from "../requests/buildMessageDisplayText.ts";
import type { ChatSendPayload, PendingChatRequest } from "../requests/ChatSendPayload.ts";
import type { Outbox } from "../requests/Outbox.ts";
import type { ChatTransport } from "../transport/ChatTransport.ts";
import { hearFate } from "../transport/hearFate.ts";
import { resolveDefaultModel } from "../transport/resolveDefaultModel.ts";
import type { Chat } from "./ChatClientProvider.tsx";

export interface SelectedModel {
  modelRef?: string | null;
  modelDisplayName?: string | null;
}

/** A model given here replaces the payload's. */
export interface ChatSendOptions extends SelectedModel {
  requestId?: string;
}

export interface SendSurroundings {
  transport: ChatTransport;
  chat: Chat;
  runtime: ChatRuntimeHandle;
  outbox: Outbox;
  model: SelectedModel;
  telemetry: ChatTelemetry | undefined;
  resolveWaitingAnswers(waitingId: string, answers: WaitingAnswer[], cards: readonly WaitingCard[]): WaitingAnswer[];
  refreshSnapshot(sessionId: string): void;
  /** For what the user did beside the composer, which would keep a message and say so itself. */
  tellOfFailure(): void;
}

interface Stop {
  sessionId: string;
  taskId: string | null;
  taskStage: string | null;
  startedAt: number;
}

/** Sends, stops, retries and answers for one conversation. A request is claimed on the runtime before it leaves. */
export class ChatSendController {
  private readonly stopsByRequestId = new Map<string, Stop>();

  constructor(private readonly surroundings: () => SendSurroundings) {}

  /** When it throws, nothing was sent and nothing has changed. */
  send = (given: ChatSendPayload, { requestId = nextChatRequestId(), ...model }: ChatSendOptions = {}): void => {
    const { chat, outbox } = this.surroundings();
    if (chat.getState().isLoading) throw new Error("Chat client is busy");
    const id = given.clientMessageId ?? userMessageIdOf(requestId);
    const payload = { ...given, ...modelFieldsOf(model), clientMessageId: id, sentAt: Date.now() };
    this.dispatch({ requestId, payload }, (request) =>
      chat.sendMessageConfirmed({ id, content: buildMessageDisplayText(payload) }, request),
    );
    outbox.unconfirmed.set(id, payload);
  };

  stop = (): void => {
    const { transport, chat, runtime, outbox } = this.surroundings();
    const { activeRequestId: requestId, sessionId, state } = runtime.getSnapshot();
    // A refused message stays in view when the run that was in its way is stopped.
    if (!outbox.current?.refusal) outbox.current = null;
    if (requestId) {
      if (transport.capabilities.optimisticCancel) runtime.interruptActiveRequest(requestId);
      else runtime.markCancelRequested(requestId);
      const stop = { taskId: state.activeTurnId, taskStage: state.agentPhase, startedAt: Date.now() };
      if (sessionId) this.stopsByRequestId.set(requestId, { sessionId, ...stop });
    }
    if (requestId || sessionId) {
      transport.sendCancel({ type: "chat-cancel", requestId: requestId ?? "", ...(sessionId && { sessionId }) });
    }
    chat.stop();
  };

  /** Regenerates the turn; without one, sends again what the agent hasn't taken. */
  retry = (turnId?: string | null): void => {
    const { chat, outbox, model } = this.surroundings();
    if (chat.getState().isLoading) return;
    const refused = outbox.current?.refusal && outbox.current.payload;
    const last = [...outbox.unconfirmed.values()].at(-1);
    if (typeof turnId === "string") this.regenerate(turnId, last);
    else if (refused?.waitingId)
      this.sendWaitingAnswer(refused.waitingId, refused.answers ?? [], refused.waitingVersion);
    else if (refused?.regenerateFromTurnId) this.regenerate(refused.regenerateFromTurnId, last);
    else if (last) {
      const requestId = nextChatRequestId();
      this.send(withoutOldSwitch(last, model), { requestId, ...model });
      this.logRetry("reload", requestId, last);
    }
  };

  /** An answer to cards that are no longer the open ones is dropped. */
  sendWaitingAnswer = (
    waitingId: string,
    given: readonly WaitingAnswer[],
    givenVersion?: number,
    onTaken?: () => void,
  ): void => {
    const { transport, chat, runtime, outbox, resolveWaitingAnswers, refreshSnapshot } = this.surroundings();
    const { sessionId, activeRequestId, state } = runtime.getSnapshot();
    const isOpen = state.waitingId === waitingId;
    const waitingVersion = isOpen ? (state.waitingVersion ?? 1) : givenVersion;
    const isStale = (state.waitingId !== null && !isOpen) || (givenVersion ?? waitingVersion) !== waitingVersion;
    const isOnItsWay = outbox.current?.payload.waitingId === waitingId && outbox.current.requestId === activeRequestId;
    if (!sessionId || isStale || (isOnItsWay && !isOpen)) return;

    const cards = isOpen ? state.waitingCards : (state.resolvedWaitingCardsById.get(waitingId) ?? []);
    const answers = resolveWaitingAnswers(waitingId, [...given], cards);
    const requestKind = cards.some(({ kind }) => kind === "approval") ? "approval_response" : "clarification_response";
    const requestId = waitingAnswerRequestId();
    const answer = { requestKind, waitingId, waitingVersion, answers } as const;
    runtime.dismissWaiting(waitingId, answers);
    // Cards that came with a snapshot may be ahead of the stream, where the asking run still goes on.
    chat.stop();
    this.withModel((model) => {
      try {
        const payload = { text: "", data: {}, ...answer, ...modelFieldsOf(model) };
        this.dispatch({ requestId, payload }, (request) =>
          chat.sendMessageConfirmed({ id: requestId, content: "" }, request),
        );
        if (onTaken) hearFate(transport, requestId, { onTaken });
      } catch (error) {
        // It counts as not given: the snapshot brings the cards back.
        refreshSnapshot(sessionId);
        throw error;
      }
    });
  };

  /** Listens for as long as the conversation is shown. Returns the function that stops. */
  attach(runtime: ChatRuntimeHandle): () => void {
    runtime.setStopHandler(this.stop);
    const stopHearingResults = runtime.events.onCancelResult((result) => this.reportStop(result));
    const stopHearingRefusals = runtime.events.onChatError(({ requestId }) => {
      const { outbox, refreshSnapshot } = this.surroundings();
      const { sessionId } = runtime.getSnapshot();
      const wasAnswer = outbox.current?.requestId === requestId && outbox.current.payload.waitingId !== undefined;
      if (sessionId && wasAnswer) refreshSnapshot(sessionId);
    });
    return () => {
      runtime.setStopHandler(null);
      stopHearingResults();
      stopHearingRefusals();
    };
  }

  /** A message counts as sent once the snapshot holds it. */
  reportConfirmedPayloads(sessionId: string, snapshotMessageIds: ReadonlySet<string>): void {
    const { outbox, telemetry } = this.surroundings();
    for (const [messageId, { data, references = [], requestKind }] of outbox.unconfirmed) {
      if (!snapshotMessageIds.has(messageId)) continue;
      outbox.unconfirmed.delete(messageId);
      const files = data.context?.files ?? [];
      telemetry?.track({
        name: "message_sent",
        properties: {
          sessionId,
          messageId,
          hasAttachment: files.length > 0,
          attachmentTypeSet: uniq(files.map(({ mimeType }) => mimeType ?? "unknown")),
          hasReference: references.length > 0,
          referenceTypeSet: uniq(references.map(({ kind }) => kind)),
          sendSource: requestKind === "regenerate" ? "retry" : "composer",
        },
      });
    }
  }

  private regenerate(regenerateFromTurnId: string, last: ChatSendPayload | undefined): void {
    const { transport, chat, runtime, refreshSnapshot } = this.surroundings();
    const { sessionId } = runtime.getSnapshot();
    if (!sessionId) return;
    const requestId = nextChatRequestId();
    this.withModel((model) => {
      const base = { ...(last ? withoutOldSwitch(last, model) : { text: "", data: {} }), ...modelFieldsOf(model) };
      const payload: ChatSendPayload = { ...base, requestKind: "regenerate", regenerateFromTurnId };
      const sendDirectly = () => transport.sendRequest(buildChatRequest({ requestId, sessionId, payload }));
      this.dispatch({ requestId, payload }, last ? chat.reload : sendDirectly);
      this.logRetry(last ? "reload" : "transport", requestId, payload);
      // The agent drops the failed turn as it takes the request, and only a snapshot says so.
      refreshSnapshot(sessionId);
    });
  }

  /** Somebody who has just opened a session may answer or retry before the agent has named its model. */
  private withModel(act: (model: SelectedModel) => void): void {
    const { transport, runtime, model, tellOfFailure } = this.surroundings();
    const { sessionId } = runtime.getSnapshot();
    const tryTo = (known: SelectedModel) => {
      try {
        act(known);
      } catch (error) {
        console.warn("[chat] an answer or a retry was not sent", { sessionId }, error);
        tellOfFailure();
      }
    };
    if (model.modelRef) {
      tryTo(model);
    } else {
      void resolveDefaultModel(transport, sessionId).then(({ modelRef, displayName }) =>
        tryTo({ modelRef, modelDisplayName: displayName }),
      );
    }
  }

  /** Makes the request the pending one, claims it and has it delivered; or takes all of that back. */
  private dispatch(request: PendingChatRequest, deliver: (request: PendingChatRequest) => void): void {
    const { chat, runtime, outbox } = this.surroundings();
    const before = outbox.current;
    outbox.current = request;
    try {
      runtime.claimPendingRequest(request.requestId);
      deliver(request);
    } catch (error) {
      outbox.current = before;
      runtime.releasePendingRequest(request.requestId);
      throw error;
    }
    outbox.withdrawRefused(before, chat);
  }

  private reportStop({ requestId, accepted }: ChatCancelResult): void {
    const stop = this.stopsByRequestId.get(requestId);
    this.stopsByRequestId.delete(requestId);
    if (!stop || !accepted) return;
    const { startedAt, ...task } = stop;
    const properties = { ...task, elapsedMs: Math.max(0, Date.now() - startedAt) };
    this.surroundings().telemetry?.track({ name: "task_stopped", properties });
  }

  private logRetry(delivery: "reload" | "transport", requestId: string, payload: ChatSendPayload): void {
    const { regenerateFromTurnId = null, requestKind, text } = payload;
    const { sessionId } = this.surroundings().runtime.getSnapshot();
    const fields = { delivery, requestId, sessionId, regenerateFromTurnId, requestKind, textLength: text.length };
    console.info("[chat-retry] ErrorCard retry", fields);
  }
}

function modelFieldsOf({ modelRef, modelDisplayName }: SelectedModel) {
  return { ...(modelRef && { modelRef }), ...(modelDisplayName && { modelDisplayName }) };
}

/** A retry takes the model that is chosen now, and then the thread mustn't tell of the change to another. */
function withoutOldSwitch(payload: ChatSendPayload, { modelRef }: SelectedModel): ChatSendPayload {
  if (!modelRef || modelRef === payload.modelRef) return payload;
  return { ...payload, data: omit(payload.data, ["modelSwitch"]) };
}
