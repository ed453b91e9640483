/*
 * Tests the steps that make stored messages fit to show: answers joined to their questions, split
 * reasoning merged, cancelled and stopped calls marked, and a child session's spawning calls
 * dropped. Short turn ids such as t1 are part of the message ids, because the code reads an
 * assistant's turn from there. Several tests compare object identity or whole messages, so an
 * extra copy or a changed order fails them.
 */
import type { WaitingCard } from "@korvane/protocol";
import { expect, test } from "vitest";
import type { UiMessage } from "../../../runtime/messages/UiMessage.ts";
import { asked, call, result, said, text, thinking } from "../threadMessages.fixture.ts";
import { dropSpawnAgentParts } from "./dropSpawnAgentParts.ts";
import { type LocalKnowledge, normalizeThreadMessages } from "./normalizeThreadMessages.ts";

const ASK = "request_user_waiting";
const cards: WaitingCard[] = [{ id: "period", title: "Which period?", index: 0, totalCount: 1, kind: "clarification" }];
const question = (id: string, args: object = {}) => call(id, ASK, { cards, ...args });
/**
 * The free text "stored" tells this answer from the "local" one below, so a test can see which
 * source won.
 */
const stored = (id: string) =>
  result(id, ASK, { data: { waitingId: "w1", cards, answers: [{ cardId: "period", freeText: "stored" }] } });
/**
 * Knows the same answer and the same cards for every waiting id given, so two ids make the match
 * by cards ambiguous.
 */
const answeredHere = (...waitingIds: string[]): LocalKnowledge => ({
  localWaitingAnswersById: new Map(waitingIds.map((id) => [id, [{ cardId: "period", freeText: "local" }]])),
  localWaitingCardsById: new Map(waitingIds.map((id) => [id, cards])),
});
/**
 * A message of role "tool" isn't shown itself, so its answer has to reach the question before such
 * messages are dropped.
 */
const elsewhere = (id: string): UiMessage => ({ id: "tool", turnId: "t1", role: "tool", parts: [stored(id)] });

// A row holds the case, the messages, what is known locally, and the free text expected, or
// undefined where no answer may be attached.
test.each<[string, UiMessage[], LocalKnowledge, string | undefined]>([
  ["stored in a later message", [said("t1:assistant", question("q")), elsewhere("q")], {}, "stored"],
  ["stored under the waiting's id", [said("t1:assistant", question("q")), elsewhere("t1:w1")], {}, "stored"],
  [
    "the same, with two such questions",
    [said("t1:assistant", question("q"), question("r")), elsewhere("t1:w1")],
    {},
    undefined,
  ],
  ["the same, in another turn", [said("t2:assistant", question("q")), elsewhere("t1:w1")], {}, undefined],
  [
    "given here, to the call that opened the waiting",
    [said("t1:assistant", call("q", ASK))],
    { ...answeredHere("w1"), waitingToolCallIdsById: new Map([["w1", "q"]]) },
    "local",
  ],
  [
    "given here, to the waiting that the call names",
    [said("t1:assistant", question("q", { waitingId: "w2" }))],
    answeredHere("w1", "w2"),
    "local",
  ],
  ["given here, to the same cards", [said("t1:assistant", question("q"))], answeredHere("w1"), "local"],
  ["given here twice, to the same cards", [said("t1:assistant", question("q"))], answeredHere("w1", "w2"), undefined],
  ["given here and stored", [said("t1:assistant", question("q")), elsewhere("q")], answeredHere("w1"), "stored"],
])("the answer to a question: %s", (_case, messages, local, expected) => {
  // An attached answer comes right after its call, so it is the second part of the first message.
  // With two open questions, that place holds the second call.
  const next = normalizeThreadMessages(messages, local)[0]?.parts[1];
  if (expected)
    expect(next).toMatchObject({ toolCallId: "q", output: { data: { answers: [{ freeText: expected }] } } });
  else expect(next?.type).not.toBe("tool-result");
});

test("split reasoning joins across silent messages of its turn, and across nothing else", () => {
  const [first, second] = [said("t1:reasoning:1", thinking("a")), said("t1:reasoning:2", thinking("b"))];
  const silent = said("t1:assistant", call("c", "todo_write"));
  const blank = said("t1:final", text(" "));
  // The joined message keeps the first piece's id and takes in the silent call between the two.
  // The blank message stays, as no reasoning follows that would take it in.
  expect(normalizeThreadMessages([first, silent, second, blank])).toEqual([
    said(first.id, ...first.parts, ...silent.parts, ...second.parts),
    blank,
  ]);
  // In turn: a user's message, an empty message of another turn, and visible text of the same
  // turn. Each must keep the two pieces apart.
  for (const between of [asked("t1"), said("t2:assistant"), said("t1:assistant", text("Look"))]) {
    expect(normalizeThreadMessages([first, between, second])).toEqual([first, between, second]);
  }
});

test("a cancelled operation is marked, blank user messages go, and all else stays the same object", () => {
  // The question has its result beside it already, so no step has a reason to copy the message.
  const untouched = [asked("t1"), said("t1:assistant", question("q"), stored("q"))];
  const acting = said(
    "t2:assistant",
    call("a", "tool_action"),
    result("a", "tool_action", { data: { toolExecutionStatus: "cancelled" } }),
  );
  const shown = normalizeThreadMessages([...untouched, asked("t2", text(" ")), acting]);
  // The blank message of t2 is gone, so the operation comes third. There is no untouched message
  // to compare it with, and it was copied for its mark.
  expect(shown.map((message, index) => message === untouched[index])).toEqual([true, true, false]);
  expect(shown[2]?.parts[0]).toMatchObject({ status: "cancelled" });
});

test("a call that was stopped at work is marked, so that its line doesn't say that it wasn't done", () => {
  const stopped = result("a", "exec", { data: { toolExecutionStatus: "unknown" } });
  const [shown] = normalizeThreadMessages([said("t:assistant", call("a", "exec"), call("b", "exec"), stopped)]);
  // The parts are call a, call b and the result of a. The mark goes on the call with that id, not
  // on its neighbour or on the result.
  expect(shown?.parts.map((part) => "isCutOff" in part)).toEqual([true, false, false]);
});

test("a child session shows no children of its own", () => {
  // Message a has nothing but these parts and disappears; message b keeps its text.
  const spawning = [call("s", "spawn_agent"), result("s", "spawn_agent")];
  expect(dropSpawnAgentParts([said("a", ...spawning), said("b", ...spawning, text("Done"))])).toEqual([
    said("b", text("Done")),
  ]);
});
