/*
 * Builds a complete session detail from an answer in which any field may be missing. Plain fields
 * get a default, while nested ones go through a helper that either completes them or gives null
 * for the whole. Waiting requests and plan reviews are the strict ones: without their essential
 * parts they vanish, so a reader that finds one can use it. Objects are mostly rebuilt field by
 * field, which leaves unknown fields behind.
 */
import {
  type ChatActiveTurn,
  type ChatSessionDetail,
  check,
  PlanReview,
  type TaskStepCard,
  TitleSource,
  type TodoCard,
  type WaitingCard,
  type WaitingKind,
  type WaitingRequest,
} from "@korvane/protocol";

/**
 * A valid ISO time, 1970-01-01T00:00:00.000Z, so a missing date can still be parsed and sorts
 * before recent ones.
 */
export const BEGINNING_OF_TIME = new Date(0).toISOString();

/** What the chat reads of the agent's `ChatSessionDetail`, with nothing left open. */
export interface SessionDetail
  extends Pick<
    ChatSessionDetail,
    | "sessionId"
    | "title"
    | "authorizationPreference"
    | "status"
    | "archived"
    | "readonly"
    | "readonlyReason"
    | "agent"
    | "channel"
    | "parentSessionId"
    | "canSend"
    | "canStop"
    | "submitKind"
    | "createdAt"
    | "updatedAt"
    | "pageRefs"
  > {
  titleSource?: TitleSource;
  todoCard: TodoCard | null;
  activeTurn: (ChatActiveTurn & { taskStepCard: TaskStepCard | null }) | null;
  project: { projectId: string; projectName: string } | null;
  waiting: SessionWaiting | null;
  planReview: PlanReview | null;
}

export interface SessionWaiting {
  waitingId: string;
  version: number;
  waitingKind: WaitingKind;
  cards: WaitingCard[];
}

type GivenTurn = ChatActiveTurn & { todoCard?: TodoCard | null };

/** Answers reach a page unchecked, so nothing of one is counted on. */
export function normalizeSessionDetail(given: Partial<ChatSessionDetail>): SessionDetail {
  const { agent, channel, project } = given;
  const activeTurn: GivenTurn | null | undefined = given.activeTurn;
  // Fields added by a conditional spread are absent when they can't be used: an agent needs both
  // id and name, and a title source must pass its check. The parent id is copied whenever its key
  // is present, even if null, so "no parent" stays distinct from "not said". Page refs are trimmed
  // before they are filtered, so a title of blanks counts as missing.
  return {
    sessionId: given.sessionId ?? "",
    title: given.title ?? "",
    ...(check(TitleSource, given.titleSource).ok && { titleSource: given.titleSource }),
    authorizationPreference: given.authorizationPreference === "auto_execute" ? "auto_execute" : "request_approval",
    status: given.status ?? "completed",
    archived: given.archived ?? false,
    readonly: given.readonly ?? false,
    readonlyReason: given.readonlyReason ?? null,
    ...(agent?.id &&
      agent.name && {
        agent: { id: agent.id, name: agent.name, type: agent.type === "subagent" ? "subagent" : "primary" },
      }),
    ...(channel && { channel }),
    ...("parentSessionId" in given && { parentSessionId: given.parentSessionId }),
    canSend: given.canSend ?? true,
    canStop: given.canStop ?? false,
    submitKind: given.submitKind ?? "user_message",
    createdAt: given.createdAt ?? BEGINNING_OF_TIME,
    updatedAt: given.updatedAt ?? BEGINNING_OF_TIME,
    todoCard: normalizeTodoCard(given.todoCard ?? activeTurn?.todoCard),
    activeTurn: activeTurn?.turnId ? normalizeActiveTurn(activeTurn, given.taskStepCard) : null,
    project: project?.projectId ? { projectId: project.projectId, projectName: project.projectName ?? "" } : null,
    pageRefs: (given.pageRefs ?? [])
      .map(({ pageId, title }) => ({ pageId: trimmed(pageId), title: trimmed(title) }))
      .filter(({ pageId, title }) => pageId && title),
    waiting: normalizeWaiting(given.waiting),
    planReview: normalizePlanReview(given.planReview),
  };
}

/**
 * Called only for a turn that has an id. A missing logical id falls back to that id, so the turn
 * stands for itself.
 */
function normalizeActiveTurn(turn: GivenTurn, steps: TaskStepCard | null | undefined): SessionDetail["activeTurn"] {
  const { turnId, status, requestKind, waitingKind } = turn;
  // With no step card this list is empty and goes unused, as the card below is then null. A card
  // without tasks stays a card with an empty list.
  const tasks = (steps?.tasks ?? []).map(({ id, subject, description = null, status, owner = null }) => ({
    id,
    subject,
    description,
    status,
    owner,
  }));
  return {
    turnId,
    logicalTurnId: turn.logicalTurnId ?? turnId,
    status,
    requestKind,
    waitingKind,
    startedAt: turn.startedAt ?? "",
    endedAt: turn.endedAt ?? null,
    errorMessage: turn.errorMessage ?? null,
    errorType: turn.errorType ?? null,
    errorCode: turn.errorCode ?? null,
    errorSuggestion: turn.errorSuggestion ?? null,
    taskStepCard: steps ? { tasks, currentActiveTaskId: steps.currentActiveTaskId ?? null } : null,
  };
}

/**
 * Null unless there is an id and at least one card with both id and title. Of the cards "a" titled
 * "Budget" and "b" titled " ", only the first stays; if "b" were alone, the whole request would be
 * dropped.
 */
function normalizeWaiting(waiting: Partial<WaitingRequest> | null | undefined): SessionWaiting | null {
  const waitingId = trimmed(waiting?.waitingId);
  const cards = (waiting?.cards ?? []).map(normalizeCard).filter(({ id, title }) => id && title);
  if (!waiting || !waitingId || cards.length === 0) return null;
  return { waitingId, version: waiting.version ?? 1, waitingKind: toWaitingKind(waiting.waitingKind), cards };
}

/**
 * Trimming turns an unusable id or title into "", which the caller's filter then removes. The
 * default position is 0 of 1, a card on its own. Content is left out only when undefined, so a
 * null is kept.
 */
function normalizeCard(card: Partial<WaitingCard>): WaitingCard {
  return {
    id: trimmed(card.id),
    index: card.index ?? 0,
    totalCount: card.totalCount ?? 1,
    kind: toWaitingKind(card.kind),
    title: trimmed(card.title),
    description: card.description ?? null,
    prompt: card.prompt ?? null,
    ...(card.content !== undefined && { content: card.content }),
    selectionMode: card.selectionMode ?? null,
    options: card.options ?? null,
    actions: card.actions ?? null,
  };
}

/** Half a review could be neither shown nor decided. */
function normalizePlanReview(review: Partial<PlanReview> | null | undefined): PlanReview | null {
  if (!review) return null;
  const { reviewId, sourceMessageId, state, interaction, document } = review;
  // The candidate is put together from known fields and checked as one, so a single refused field
  // makes the whole review null. Optional access lets a missing interaction reach the check as
  // undefined fields and not throw here.
  const read = check(PlanReview, {
    reviewId,
    sourceMessageId,
    state,
    interaction: { id: interaction?.id, state: interaction?.state },
    document: document
      ? { filePath: document.filePath, contentHash: document.contentHash, writable: document.writable }
      : null,
  });
  return read.ok ? read.value : null;
}

function normalizeTodoCard(card: Partial<TodoCard> | null | undefined): TodoCard | null {
  if (!card) return null;
  return {
    listId: card.listId ?? "todo-list",
    goal: card.goal ?? "",
    status: card.status ?? "active",
    currentTodoId: card.currentTodoId ?? null,
    items: (card.items ?? []).map(({ id, subject, description = null, status }) => ({
      id,
      subject,
      description,
      status,
    })),
  };
}

/**
 * Anything other than "approval", even an unknown kind, is treated as a clarification.
 */
function toWaitingKind(kind: string | undefined): WaitingKind {
  return kind === "approval" ? "approval" : "clarification";
}

/**
 * Gives "" for whatever isn't a string, so callers can test for blank and wrong values alike by
 * truthiness.
 */
function trimmed(text: unknown): string {
  return typeof text === "string" ? text.trim() : "";
}
