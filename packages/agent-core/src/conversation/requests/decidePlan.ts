/*
 * Carries out the user's decision on a proposed plan: approve it, revise it or dismiss it. The
 * checks and the reading of the plan's file come before the store is written, and they refuse by
 * throwing. One transaction then stores the request's id, the closed review and any new turn. Only
 * after it is the asker answered and the change announced on the session's stream.
 */
import { readFileSync } from "node:fs";
import { type AgentPortMessage, type PagePortMessageOf, type PlanReview, planReviewRequestId } from "@korvane/protocol";
import type { WindowPort } from "../../ground/context/WindowPort.ts";
import { AUTO_MODEL } from "../../ground/model/ModelCatalog.ts";
import { wordingFor } from "../../ground/model/wording.ts";
import type { Turn } from "../../ground/store/Turn.ts";
import { ChatRefusal } from "../chat/ChatRefusal.ts";
import { announce } from "../turn/announce.ts";
import { closedReview } from "../turn/planReviews.ts";
import type { TurnServices } from "../turn/TurnServices.ts";
import { requireIdle, writableSession } from "./admitRequest.ts";
import { openTurn } from "./openTurn.ts";
import { plainUserMessage } from "./userMessages.ts";

export type Reply = (answer: AgentPortMessage) => void;
export type PlanDecision = PagePortMessageOf<"chat-plan-review-resolve">;

/** Stores and answers the decision, and returns the turn that it begins. The same key again only gets its answer. */
export function decidePlan(
  services: TurnServices,
  decision: PlanDecision,
  port: WindowPort,
  reply: Reply,
): Turn | undefined {
  const { store, streams } = services;
  const { sessionId, interactionId, action } = decision;
  const requestId = planReviewRequestId(decision.idempotencyKey);
  const answer = () =>
    reply({ type: "chat-plan-review-resolve-result", sessionId, interactionId, action, planReview: null });
  // This has to come before the checks below: the first decision closed the review, so a repeat
  // would be refused instead of answered. A repeat returns no turn.
  if (store.knowsRequest(requestId, sessionId)) return void answer();

  const session = writableSession(services, sessionId);
  const review = session.planReview;
  if (review?.interaction.id !== interactionId || review.interaction.state !== "pending") {
    throw new ChatRefusal("PLAN_REVIEW_CLOSED", "This plan no longer awaits a decision");
  }
  requireIdle(services, session);
  // Taken before a new turn is opened, since `latestOf` could then give that one; the event below
  // belongs to the turn that proposed the plan.
  const proposingTurn = store.turns.latestOf(sessionId);
  // Dismissing needs no plan text, so an unreadable file can't prevent it.
  const plan = action === "dismiss" ? "" : readPlan(store.folder.planOf(sessionId));
  const planReview: PlanReview =
    action === "dismiss"
      ? closedReview(review, "dismissed", "dismissed")
      : closedReview(review, action === "approve" ? "approved" : "revising", "consumed", plan);

  // The id must be stored together with its effects. If it were kept alone after a failure, a
  // repeat would be answered as done though nothing was decided.
  const turn = store.atomically(() => {
    store.rememberRequest(requestId, sessionId);
    store.sessions.update(sessionId, { planReview });
    if (decision.action === "dismiss") return undefined;
    const order = { requestId, modelRef: session.modelRef ?? AUTO_MODEL, plan };
    // The pages show this very text while they wait for the run.
    const approval = wordingFor(store.preferences.read().uiLocale)("turn.approvePlan");
    // An approval leaves the mode unset, while a revision stays in plan mode and carries the
    // user's own text. Both use the request's id as the message's id.
    return decision.action === "approve"
      ? openTurn(services, sessionId, order, plainUserMessage(requestId, approval))
      : openTurn(
          services,
          sessionId,
          { ...order, mode: "plan" },
          { ...plainUserMessage(requestId, decision.text), metadata: { is_pasted: decision.isPasted === true } },
        );
  });
  answer();
  // Makes this port the stream's asker before the event goes out, so that it can get the event
  // without having subscribed.
  streams.noteRun(sessionId, port);
  // It is kept all the same: it tells whose plan the session's document holds.
  const value = { planReview: action === "dismiss" ? null : planReview };
  announce(services, session, { type: "CUSTOM", name: "plan-review-updated", value }, proposingTurn);
  return turn;
}

/** Read afresh: the user may have edited it. */
function readPlan(path: string): string {
  try {
    return readFileSync(path, "utf8");
  } catch {
    // Any failure to read, a missing file included, becomes a refusal that may be retried, as the
    // review is still pending.
    throw new ChatRefusal("PLAN_DOCUMENT_UNREADABLE", "The plan's file can't be read", true);
  }
}
