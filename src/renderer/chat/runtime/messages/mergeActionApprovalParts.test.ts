import type { ActionApprovalPart } from "@korvane/protocol";
import { makeApprovalCard, makeApprovalPart } from "@korvane/protocol/testing";
import { expect, test } from "vitest";
import { deriveDecidedApprovalAnswers, filterDecidedApprovalCards } from "./decidedApprovals.ts";
import { collectActionApprovals, mergeActionApprovalParts } from "./mergeActionApprovalParts.ts";
import type { UiMessage, UiMessagePart } from "./UiMessage.ts";

const text = (content: string): UiMessagePart => ({ type: "text", content });
const message = (id: string, ...parts: UiMessagePart[]): UiMessage => ({ id, role: "assistant", parts });
const work = (...parts: UiMessagePart[]) => message("t1:assistant", ...parts);
const approval = (index: number, fields?: Partial<ActionApprovalPart>) =>
  makeApprovalPart({
    partId: `A${index}`,
    cardId: `card-${index}`,
    toolCallId: `c${index}`,
    preview: makeApprovalCard({ id: `card-${index}`, index }),
    ...fields,
  });
const live = (approvals: ActionApprovalPart[]) => new Map(approvals.map((part) => [part.partId, part]));

test("a newer version replaces a stored one, and every other message stays the same object", () => {
  const allowed = approval(1, { version: 2, authorizationStatus: "allowed" });
  const messages = [work(approval(1)), message("t2:assistant", approval(2)), message("t2:final", text("x"))];
  const merged = mergeActionApprovalParts(messages, live([allowed, approval(2)]));
  expect(merged.map((message, index) => message === messages[index])).toEqual([false, true, true]);
  expect(collectActionApprovals(merged, live([approval(1)]))).toEqual([allowed, approval(2)]);
});

test("a decision made elsewhere answers its card, if the card offers it", () => {
  const cards = [approval(1).preview, { ...approval(2).preview, actions: [] }, approval(3).preview];
  const approvals = [
    approval(1, { authorizationStatus: "allowed" }),
    approval(2, { authorizationStatus: "rejected" }),
    approval(3, { authorizationStatus: "allowed", waitingId: "other" }),
  ];
  const given = ["card-3", "card-1"].map((cardId) => ({ cardId, actionId: "reject" }));
  expect(deriveDecidedApprovalAnswers("tool-action:1", cards, given, approvals)).toEqual([
    { cardId: "card-1", selectedOptionIds: null, freeText: null, actionId: "allow_once" },
    { cardId: "card-3", actionId: "reject" },
  ]);
  expect(filterDecidedApprovalCards("tool-action:1", cards, approvals)).toEqual([cards[2]]);
});
