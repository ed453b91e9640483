/*
 * Tests the messages on the agent port in both directions, along with the helpers that place an
 * envelope in its stream. Recorded turns serve as known good input: they must pass unchanged, and
 * then fail at exactly the expected path once a field is altered. Hand-made messages cover the
 * rules that the recordings don't reach, such as skill order and the two forms of an answer. The
 * recordings are played once when the module loads and shared between tests, so a test must copy
 * an envelope before it changes anything.
 */
import { expect, test } from "vitest";
import { buildPlanReviewRequest } from "../chat/planReviews.ts";
import { ChatRunEvent, type ChatRunEventType } from "../chat/runEvents.ts";
import { checked } from "../checkKit.ts";
import {
  makeChatMessage,
  makeChatRequest,
  makeInboxEvent,
  makeSessionDetail,
  makeSessionSummary,
  makeSnapshot,
  makeWaitingRequest,
  START_TIME,
} from "../testing/builders.ts";
import { failingPathsOf, issuesOf } from "../testing/issuesOf.ts";
import { recordedTurns } from "../testing/recordedTurns.ts";
import { makeEnvelope } from "../testing/TurnRecorder.ts";
import { checkAgentPortMessage } from "./agentMessages.ts";
import { ChatEventMessage } from "./ChatEventMessage.ts";
import { ChatSessionTitleUpdateResult } from "./chatAnswers.ts";
import { PagePortMessage } from "./pageMessages.ts";
import { durableEventKey, isSnapshotCursorNewer, isStreamControlEvent } from "./streamPosition.ts";

const turns = Object.entries(recordedTurns).map(([name, play]) => ({ name, envelopes: play() }));
const error = { code: "SESSION_NOT_FOUND", message: "Unknown session: s", retryable: false };
/**
 * Builds a request with one skill per given order. The skills share the same id, so only `order`
 * can make a row fail.
 */
const skills = (...orders: number[]) =>
  makeChatRequest({ requestedSkills: orders.map((order) => ({ id: "s", skillId: "s", order })) });
/**
 * The issue sits on the list as a whole and not on one of its skills, since the rule concerns all
 * orders together.
 */
const orderIssue = "requestedSkills: requestedSkills.order must be a continuous sequence starting at 1";

test.each(turns)("the $name turn passes as it is, numbered without gaps", ({ envelopes }) => {
  for (const envelope of envelopes) expect(checkAgentPortMessage(envelope)).toEqual({ ok: true, value: envelope });
  // Stream control events are left out of the count. The remaining ones must start at 1 and rise
  // by one: three events carry 1, 2, 3, so a gap, a repeat or a start at 0 fails.
  const numbers = envelopes.filter(({ event }) => !isStreamControlEvent(event)).map(({ seq }) => seq);
  expect(numbers).toEqual(numbers.map((_, index) => index + 1));
});

test.each(turns)("every event of the $name turn fails with a field too many or of the wrong kind", ({ envelopes }) => {
  for (const envelope of envelopes) {
    // Copies both the envelope and its event, which leaves the shared recording untouched for the
    // other tests.
    const mutated = (fields: object) =>
      failingPathsOf(ChatEventMessage, { ...envelope, event: { ...envelope.event, ...fields } });
    // An unknown key is reported at the record that holds it, hence "event" and not
    // "event.surplus".
    expect(mutated({ surplus: 1 })).toEqual(["event"]);
    // No field but `value` accepts -1, not even a numeric one or `type`. `value` is skipped
    // because a CUSTOM event may hold anything there, as the CUSTOM row below shows with 5.
    for (const field of Object.keys(envelope.event).filter((key) => key !== "value")) {
      expect(mutated({ [field]: -1 })).toEqual([`event.${field}`]);
    }
  }
});

// Each row overrides fields of a recorded event; undefined stands for a missing field. Here the
// event is checked without its envelope, so paths start at the event itself and a surplus key such
// as `threadId` is reported at the empty path. The two `durationMs` rows show that a tool call's
// end needs a duration and a reasoning message's end doesn't.
test.each<[ChatRunEventType, object, string[]]>([
  ["TOOL_CALL_END", { durationMs: undefined }, ["durationMs"]],
  ["REASONING_MESSAGE_END", { durationMs: undefined }, []],
  ["TOOL_CALL_START", { status: "succeeded" }, ["status"]],
  ["RUN_ERROR", { suggestion: undefined }, ["suggestion"]],
  ["TURN_FINALIZED", { status: "running" }, ["status"]],
  ["SESSION_RECOMMENDATION_READY", { recommendations: [] }, ["recommendations"]],
  ["WAITING_REQUESTED", { threadId: "t" }, [""]],
  ["CUSTOM", { value: 5 }, []],
])("%s with %o", (type, fields, paths) => {
  // Takes the first recorded event of the type. If no recording had one, only `fields` would be
  // checked and the missing `type` refused, so a row that expects no issue can't pass by accident.
  const recorded = turns.flatMap(({ envelopes }) => envelopes).find(({ event }) => event.type === type);
  expect(failingPathsOf(ChatRunEvent, { ...recorded?.event, ...fields })).toEqual(paths);
});

// Orders may arrive unsorted, as 2, 1 does, but 1, 2, 4 has a gap and 1, 1 a repeat. The two
// retired keys of `data` are refused for being there at all, even with an empty list or null.
test.each<[object, string[]]>([
  [skills(2, 1), []],
  [skills(1, 2, 4), [orderIssue]],
  [skills(1, 1), [orderIssue]],
  [
    makeChatRequest({ data: { overrideSkills: [] } }),
    ["data.overrideSkills: data.overrideSkills is no longer supported; use top-level requestedSkills instead"],
  ],
  [
    makeChatRequest({ data: { capabilityOverrides: null } }),
    [
      "data.capabilityOverrides: data.capabilityOverrides is no longer supported; chat only accepts user-requested skills",
    ],
  ],
  [{ type: "chat-session-list-get", requestId: "r", cursor: null, limit: null, status: null }, []],
  [
    { type: "chat-plan-review-resolve", ...buildPlanReviewRequest("s", "i", { action: "feedback", text: "Shorter" }) },
    [],
  ],
  [{ type: "inbox-set-focused-session", sessionId: null }, []],
])("a page's message (%#)", (message, issues) => {
  expect(issuesOf(PagePortMessage, message)).toEqual(issues);
});

// The leading tab is an empty first cell. If the check trimmed the text, "May" would move to the
// column of "Mug" and no longer stand above the 5.
test("feedback on a plan keeps the empty corner of a pasted table", () => {
  const decision = buildPlanReviewRequest("s", "i", { action: "feedback", text: "\tMay\nMug\t5" });
  const message = { type: "chat-plan-review-resolve", ...decision };
  expect(checked(PagePortMessage, message)).toEqual(message);
});

// Compares the whole value, because a check could also drop unknown keys without reporting an
// issue. The extra keys sit at three depths: in `data`, in its context and in a file.
test("a request keeps the unknown keys of its data", () => {
  const request = makeChatRequest({
    data: { modelSwitch: {}, context: { hint: 1, files: [{ name: "a.csv", hint: 2 }] } },
  });
  expect(checked(PagePortMessage, request)).toEqual(request);
});

// An `error` goes with the failed form only, so a full snapshot or a filled history that also has
// one is refused. The type "constructor" is a name that plain objects inherit, so looking a type
// up must not mistake it for a known message.
test.each<[object, boolean]>([
  [
    makeSnapshot({
      messages: [makeChatMessage()],
      replayEvents: recordedTurns.plain(),
      detail: makeSessionDetail({ waiting: makeWaitingRequest() }),
    }),
    true,
  ],
  [{ type: "chat-snapshot-result", sessionId: "s", error }, true],
  [{ ...makeSnapshot(), error }, false],
  [{ type: "chat-history-result", sessionId: "s", messages: [], hasMore: false, error }, true],
  [{ type: "chat-history-result", sessionId: "s", messages: [makeChatMessage()], hasMore: false, error }, false],
  [{ type: "chat-session-list-result", requestId: "r", items: [makeSessionSummary()], hasMore: false }, true],
  [{ type: "chat-session-detail-result", ...makeSessionDetail({ waiting: undefined }) }, false],
  [{ type: "inbox-push", messages: [makeInboxEvent()], unreadCount: 1 }, true],
  [{ type: "constructor" }, false],
])("an agent's message (%#)", (message, ok) => {
  expect(checkAgentPortMessage(message).ok).toBe(ok);
});

// Apart from `titleSource` this is a complete success. The issues of the failed form, such as the
// missing `error`, must not show up in the report.
test("an answer that fits neither form is told by the one it came closest to", () => {
  const title = {
    type: "chat-session-title-update-result",
    sessionId: "s",
    title: "t",
    titleSource: "auto",
    updatedAt: START_TIME,
  };
  expect(failingPathsOf(ChatSessionTitleUpdateResult, title)).toEqual(["titleSource"]);
});

// The second envelope falls back to session, epoch and number. The third lacks the epoch for that,
// and the fourth gets null in spite of its id, because stream control is ruled out before the id
// is looked at.
test("an envelope's key is its id, else its place; stream control has none", () => {
  const text = { type: "TEXT_MESSAGE_END", messageId: "m" } as const;
  const envelopes = [
    makeEnvelope(text, { eventId: "e" }),
    makeEnvelope(text, { eventId: "", seq: 7 }),
    makeEnvelope(text, { streamEpoch: undefined }),
    makeEnvelope({ type: "STREAM_FAILED", reason: "cursor-expired" }, { eventId: "e" }),
  ];
  expect(envelopes.map(durableEventKey)).toEqual(["e", "session-1:epoch-1:7", null, null]);
});

// Only the same place in the same epoch counts as not newer here. Epoch "b" wins although 1 is
// below 5, and null counts as newer because there is nothing to compare.
test("a snapshot is newer when it is further on, or of another epoch", () => {
  const live = { streamEpoch: "a", atSeq: 5 };
  const snapshots = [live, { ...live, atSeq: 6 }, { streamEpoch: "b", atSeq: 1 }, null];
  expect(snapshots.map((snapshot) => isSnapshotCursorNewer(snapshot, live))).toEqual([false, true, true, true]);
});
