import type { ChatRequestMessage, WaitingRequest } from "@korvane/protocol";
import type { Session } from "../../ground/store/Session.ts";
import type { Turn } from "../../ground/store/Turn.ts";
import { ChatRefusal, modelRefusal } from "../chat/ChatRefusal.ts";
import { editedPlanOf } from "../turn/planReviews.ts";
import type { TurnServices } from "../turn/TurnServices.ts";
import { bindingsOf, markRunning, openSession, openTurn, type TurnOrder } from "./openTurn.ts";
import { resumeFailedTurn } from "./resumeFailedTurn.ts";
import { headlineOf, plainUserMessage, userMessageOf } from "./userMessages.ts";
import { withSessionFiles } from "./withSessionFiles.ts";

export interface Admission {
  /** Stored, and running. */
  turn: Turn;
  /** The request answers this waiting of that turn, which is as the answer left it. */
  answers?: { waiting: WaitingRequest; askingTurn: Turn };
  /** Gone from the session; their child sessions are still to go. */
  replacedTurns?: Turn[];
  /** The turn goes on with what it had done before it failed, which the pages have under its earlier id. */
  isResumed?: boolean;
}

/** A scheduled task sends the request, for the times that are `due`. */
interface TaskRun {
  taskId: string;
  due?: string;
}

/** Stores what a chat request begins, or throws a refusal. Call it in a transaction. */
export function admitRequest(services: TurnServices, request: ChatRequestMessage, run?: TaskRun): Admission {
  const { sessionId, requestId, modelRef, requestKind = "user_message" } = request;
  const session = sessionId === undefined ? undefined : writableSession(services, sessionId);
  if (!services.catalog.isAvailable(modelRef)) {
    throw modelRefusal(services.store, request.modelDisplayName ?? modelRef);
  }
  const order = { requestId, modelRef, requestKind, ...(run && { taskId: run.taskId }) };
  if (requestKind === "user_message") return admitMessage(services, request, order, session, run?.due);
  if (!session) throw new ChatRefusal("INVALID_REQUEST", `A request of kind ${requestKind} needs a session`);
  return requestKind === "regenerate" || requestKind === "edit_resubmit"
    ? admitReplacement(services, request, order, session)
    : admitAnswer(services, request, order, session);
}

export function writableSession({ store }: TurnServices, sessionId: string): Session {
  const session = store.sessions.require(sessionId);
  if (session.parent) throw new ChatRefusal("SESSION_READONLY", "This session is read-only");
  if (session.archived) throw new ChatRefusal("SESSION_ARCHIVED", "This session is archived");
  return session;
}

export function requireIdle({ store }: TurnServices, session: Session): void {
  const status = store.turns.latestOf(session.id)?.status;
  if (status === "running" || status === "waiting") {
    throw new ChatRefusal("SESSION_BUSY", "The session is still working on an earlier message", true);
  }
}

function admitMessage(
  services: TurnServices,
  sent: ChatRequestMessage,
  order: TurnOrder,
  known?: Session,
  due?: string,
): Admission {
  const { store } = services;
  const requestedSkills = services.skills.located(sent.requestedSkills ?? []);
  const request = { ...(known ? withSessionFiles(store, known.id, sent) : sent), requestedSkills };
  const message = userMessageOf(request);
  if (known) requireIdle(services, known);
  if (!headlineOf(message)) throw new ChatRefusal("INVALID_REQUEST", "The message is empty");
  // A page that sends its last message anew, under a new request, keeps that message's id.
  if (store.messages.find(message.messageId)) {
    Object.assign(message, userMessageOf({ ...request, clientMessageId: `msg_${services.surroundings.newId()}` }));
  }
  if (due) message.metadata = { ...message.metadata, due };
  // An unattended run isn't to take it for its own task.
  const edited_plan = known && !order.taskId && undecidedPlanOf(services, known);
  if (edited_plan) message.metadata = { ...message.metadata, edited_plan };
  const session = known
    ? store.sessions.update(known.id, bindingsOf(request, known))
    : openSession(services, message, {
        ...bindingsOf(request),
        authorizationPreference: request.authorizationPreference,
      });
  const mode = request.requestedMode === "plan" ? "plan" : services.model.modeFor?.(request.input ?? "");
  return { turn: openTurn(services, session.id, { ...order, mode }, message) };
}

/** Whoever closes the question about a plan that they have edited, and then writes "Do it", means the plan that they see. */
function undecidedPlanOf({ store }: TurnServices, { id, planReview }: Session): string | undefined {
  const latest = store.turns.lastOf(id).findLast(({ taskId }) => taskId === null);
  if (latest?.mode !== "plan" || planReview?.state === "approved") return undefined;
  const plan = editedPlanOf(store, id);
  // Once told, it may have been carried out.
  const isKnown = store.messages.ofSession(id).some(({ metadata }) => metadata?.edited_plan === plan);
  return isKnown ? undefined : plan;
}

/**
 * The session's last turn goes on where it failed. One that had done nothing leaves, as does one whose message gets a
 * new text, and the message begins another.
 */
function admitReplacement(
  services: TurnServices,
  request: ChatRequestMessage,
  order: TurnOrder,
  session: Session,
): Admission {
  const { store } = services;
  requireIdle(services, session);
  const last = store.turns.latestOf(session.id);
  const named = request.regenerateFromTurnId || request.editFromTurnId || last?.id;
  const sent = last?.userMessageId ? store.messages.find(last.userMessageId) : undefined;
  if (!last || !sent || (named !== last.id && named !== last.logicalTurnId)) {
    throw new ChatRefusal("TURN_NOT_REPLACEABLE", "Only the session's last turn can be run again");
  }
  const resumed = order.requestKind === "regenerate" && resumeFailedTurn(services, last, order);
  if (resumed) return { turn: resumed, isResumed: true };
  const newText = order.requestKind === "edit_resubmit" ? request.input?.trim() && request.input : undefined;
  const parts = newText
    ? [...plainUserMessage(sent.messageId, newText).parts, ...sent.parts.filter(({ type }) => type !== "text")]
    : sent.parts;
  const metadata = newText ? { ...sent.metadata, due: undefined, is_pasted: request.isPasted } : sent.metadata;
  const replacedTurns = store.turns.logicalTurnOf(last);
  for (const { id } of replacedTurns) store.removeTurn(id);
  const taskId = newText ? null : last.taskId;
  const again = { ...order, mode: request.requestedMode ?? last.mode, plan: last.plan, taskId };
  return { turn: openTurn(services, session.id, again, { ...sent, parts, metadata }), replacedTurns };
}

function admitAnswer(
  services: TurnServices,
  request: ChatRequestMessage,
  order: TurnOrder,
  session: Session,
): Admission {
  const { store, surroundings } = services;
  const asking = store.turns.latestOf(session.id);
  const waiting = asking?.waiting;
  if (!asking || !waiting || waiting.waitingId !== request.waitingId) {
    throw new ChatRefusal("WAITING_CLOSED", "This question is no longer open");
  }
  if ((request.waitingVersion ?? waiting.version) !== waiting.version) {
    throw new ChatRefusal("WAITING_VERSION_MISMATCH", "This question has changed meanwhile");
  }
  const at = surroundings.timestamp();
  if (surroundings.settings.continuesInNewTurn) {
    const askingTurn = store.turns.save({ ...asking, status: "completed", waiting: null, endedAt: at }, at);
    const { logicalTurnId, mode, userMessageId, plan, taskId } = asking;
    const turn = openTurn(services, session.id, { ...order, logicalTurnId, mode, userMessageId, plan, taskId });
    return { turn, answers: { waiting, askingTurn } };
  }
  const turn = store.turns.save({ ...asking, ...order, status: "running", waiting: null, runStartedAt: at }, at);
  markRunning(services, turn);
  return { turn, answers: { waiting, askingTurn: turn } };
}
