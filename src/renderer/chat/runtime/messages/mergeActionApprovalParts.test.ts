import type { ActionApprovalPart } from "@korvane/protocol";
import { makeApprovalCard, makeApprovalPart, START_TIME } from "@korvane/protocol/testing";
import { expect, test } from "vitest";
import type { ActionApprovalEntry, ApprovalBoundary } from "../state/ChatRuntimeState.ts";
import { deriveDecidedApprovalAnswers, filterDecidedApprovalCards } from "./decidedApprovals.ts";
import { collectActionApprovals, mergeActionApprovalParts } from "./mergeActionApprovalParts.ts";
import type { UiMessage, UiMessagePart } from "./UiMessage.ts";

const text = (content: string): UiMessagePart => ({ type: "text", content });
const call = (id: string): UiMessagePart => ({ type: "tool-call", id });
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
const live = (approvals: ActionApprovalPart[], fields?: Partial<ActionApprovalEntry>) =>
  new Map(approvals.map((approval) => [approval.partId, { approval, presentationTurnId: "t1", ...fields }]));
const afterText = (content: string, textIndex: number): ApprovalBoundary => ({
  kind: "text",
  content,
  precedingToolCallId: "c1",
  textIndex,
});
const nameOf = (part: UiMessagePart) => {
  if (part.type === "action-approval") return part.partId;
  return part.type === "tool-call" ? part.id : "content" in part && part.content;
};
const layoutOf = (messages: UiMessage[]) => messages.map(({ parts }) => parts.map(nameOf).join(" ")).join(" | ");

test.each([
  [
    "after the last of their calls, by card",
    [work(call("c1"), call("c2"), text("x"))],
    live([approval(2), approval(1)]),
    "c1 c2 A1 A2 x",
  ],
  ["beside those of the same waiting", [work(approval(2), text("x"))], live([approval(3), approval(1)]), "A1 A2 A3 x"],
  ["after a call under its long id", [work(call("t1:tool:0:c1"), text("x"))], live([approval(1)]), "t1:tool:0:c1 A1 x"],
  [
    "not after another turn's call",
    [message("t0:assistant", call("c1")), work(text("x"))],
    live([approval(1)]),
    "c1 | x A1",
  ],
  [
    "after the one call that tells no turn",
    [message("m", call("c1")), work(text("x"))],
    live([approval(1)]),
    "c1 A1 | x",
  ],
  [
    "after their reasoning",
    [work({ type: "thinking", stepId: "r1", content: "hm" }, call("c1"))],
    live([approval(1)], { boundary: { kind: "thinking", id: "r1" } }),
    "hm A1 c1",
  ],
  [
    "between two texts that were run together",
    [work(call("c1"), text("one"), text("twothree"))],
    live([approval(1)], { boundary: afterText("two", 2) }),
    "c1 one two A1 three",
  ],
  [
    "after their text when the next one has replaced it",
    [work(call("c1"), text("two"))],
    live([approval(1)], { boundary: afterText("one", 1), followingText: "two" }),
    "c1 one A1 two",
  ],
  [
    "after their call when their text isn't there",
    [work(call("c1"), text("other"), call("c2"), text("one"))],
    live([approval(1)], { boundary: afterText("one", 2) }),
    "c1 A1 other c2 one",
  ],
  [
    "once, where they first show",
    [work(approval(1)), message("t1:final", approval(1), text("x"))],
    live([approval(1)]),
    "A1 | x",
  ],
])("approvals go %s", (_, messages, liveApprovals, layout) => {
  const before = structuredClone(messages);
  expect(layoutOf(mergeActionApprovalParts(messages, liveApprovals))).toBe(layout);
  expect(messages).toEqual(before);
});

test("approvals that no message takes share one of their own", () => {
  const parts = [approval(1), approval(2, { waitingId: "other" })];
  expect(mergeActionApprovalParts([work(text("x"))], live(parts, { presentationTurnId: "t9" })).slice(1)).toEqual([
    { id: "action-approvals:t9", role: "assistant", turnId: "t9", createdAt: new Date(START_TIME), parts },
  ]);
});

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
