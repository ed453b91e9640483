/*
 * Pins down what the chat records accept and how the helpers around them behave. The tables feed
 * plain objects to a schema or reader and compare the whole outcome; the single tests follow one
 * rule through several inputs. The approval test builds on itself: its later merges start from
 * `held` or from the result of the merge before.
 */
import { expect, test } from "vitest";
import type { Check } from "../checkKit.ts";
import { ChatTurnActionExecutionsResult } from "../port/ChatTurnActionExecutionsResult.ts";
import {
  makeApprovalCard,
  makeApprovalPart,
  makeChatMessage,
  makeQuestionCard,
  START_TIME,
} from "../testing/builders.ts";
import { failingPathsOf, issuesOf } from "../testing/issuesOf.ts";
import { mergeActionApproval } from "./actionApprovals.ts";
import { summarizeTurnActionExecutions } from "./actionExecutions.ts";
import { ChatFeedback, ChatMessage, takeResultDerivedMark } from "./chatMessages.ts";
import { ChatReference } from "./chatReferences.ts";
import { readCustomEvent } from "./customEvents.ts";
import { ModelOption } from "./ModelOption.ts";
import { ChatMessagePart } from "./messageParts.ts";

const call = { type: "tool-call", partId: "p", state: "output-available", toolCallId: "c", toolName: "read" };
const feedback = (tags: string[]) => ({ value: "up", updatedAt: START_TIME, tags });
const reference = { kind: "url", title: "Shop", locatorType: "url", locator: "https://shop.example" };

// Each row gives a name, a schema, an input and the paths at which it must fail. An empty list
// means that the input is accepted, and the path "" stands for the record as a whole, as with the
// unknown key `metadata`. Tags are trimmed before they are measured: the first one has 66
// characters with its blanks and passes at 64, while the second has 65 letters and fails at
// `tags.1`. The 21 tags exceed the limit of 20.
test.each<[string, Check, unknown, string[]]>([
  ["an empty text", ChatMessagePart, { type: "text", partId: "p", text: "", endedAt: null }, []],
  ["a call with a null end", ChatMessagePart, { ...call, endedAt: null }, ["endedAt"]],
  [
    "an approval of a question",
    ChatMessagePart,
    { ...makeApprovalPart(), preview: makeQuestionCard() },
    ["preview.kind"],
  ],
  ["a reference with an unknown key", ChatReference, { ...reference, surplus: 1 }, []],
  [
    "a reference part with metadata",
    ChatMessagePart,
    { type: "reference-ref", partId: "p", ...reference, metadata: {} },
    [""],
  ],
  ["too many tags", ChatFeedback, feedback(Array(21).fill("a")), ["tags"]],
  ["tags, measured without their blanks", ChatFeedback, feedback([` ${"a".repeat(64)} `, "a".repeat(65)]), ["tags.1"]],
  ["a bare unavailable model", ModelOption, { modelRef: "m", availability: "unavailable" }, []],
  ["a bare available model", ModelOption, { modelRef: "m", availability: "available" }, ["availability"]],
])("%s", (_, record, given, paths) => {
  // The whole list is compared, so an extra issue breaks a row just as a missing one does.
  expect(failingPathsOf(record, given)).toEqual(paths);
});

// The notice lacks `toModelRef`, yet the issue is reported at `metadata.model_switch`: ChatMessage
// checks the notice separately and puts one message of its own in place of the inner issues.
test("a model switch in a message's metadata must be whole", () => {
  expect(issuesOf(ChatMessage, makeChatMessage({ metadata: { model_switch: { fromModelRef: "a" } } }))).toEqual([
    "metadata.model_switch: metadata.model_switch must be a valid model switch notice",
  ]);
});

test("taking the mark of derived calls leaves the metadata as it was before", () => {
  const marked = (mark: object, others = {}) =>
    makeChatMessage({ metadata: { ...others, korvaneResultDerivedToolCalls: mark } });
  const mark = { partIds: ["p"], hadMetadata: false };
  // `toStrictEqual` tells an absent key from one that is undefined, so the `metadata` key itself
  // has to be gone here.
  expect(takeResultDerivedMark(marked(mark))).toStrictEqual({ message: makeChatMessage(), derivedPartIds: ["p"] });
  // Another key keeps the metadata alive even though `hadMetadata` is false.
  expect(takeResultDerivedMark(marked(mark, { other: 1 })).message.metadata).toEqual({ other: 1 });
  // With `hadMetadata` true, an empty object has to remain instead of no metadata.
  expect(takeResultDerivedMark(marked({ ...mark, hadMetadata: true })).message.metadata).toEqual({});
  // An empty mark lacks `partIds` and `hadMetadata`, so it fails its check and stays in the
  // message, with no derived ids.
  expect(takeResultDerivedMark(marked({}))).toEqual({ message: marked({}), derivedPartIds: [] });
});

test("an approval never goes back", () => {
  const held = makeApprovalPart({
    version: 2,
    authorizationStatus: "allowed",
    authorizationReported: true,
    decidedAt: START_TIME,
    toolExecutionStatus: "running",
  });
  expect(mergeActionApproval(makeApprovalPart(), held)).toEqual(held);
  // Version 1 is behind the held 2, so its "failed" is ignored. `toBe` demands the held object
  // itself, not an equal copy.
  expect(mergeActionApproval(held, { ...held, version: 1, toolExecutionStatus: "failed" })).toBe(held);
  // Even a newer version can't turn "allowed" into "rejected".
  expect(mergeActionApproval(held, { ...held, version: 3, authorizationStatus: "rejected" })).toBe(held);
  // This update is newer but carries another card and lacks the details that `held` sets, such as
  // `decidedAt`. The merge below may take only its version.
  const forgetful = makeApprovalPart({
    version: 3,
    authorizationStatus: "allowed",
    preview: makeApprovalCard({ title: "Other" }),
  });
  expect(mergeActionApproval(held, forgetful)).toEqual({ ...held, version: 3 });
  // At an equal version the execution may still advance from "running" to "succeeded"; the next
  // line shows that "running" can't then replace it.
  const done = mergeActionApproval(held, { ...held, toolExecutionStatus: "succeeded" });
  expect(mergeActionApproval(done, held).toolExecutionStatus).toBe("succeeded");
});

// The last column tells whether the event is accepted. An attempt has to lie from 2 to
// `maxAttempts`, so with 3 allowed, 1 and 4 both fail. "running" is a turn's status, not a
// session's, and a title of blanks has no visible character.
test.each<[string, unknown, boolean]>([
  ["MODEL_RETRY_STATUS", { attempt: 2, maxAttempts: 3 }, true],
  ["MODEL_RETRY_STATUS", { attempt: 1, maxAttempts: 3 }, false],
  ["MODEL_RETRY_STATUS", { attempt: 4, maxAttempts: 3 }, false],
  ["SUB_AGENT_STATUS", { subSessionId: "s", title: "t", status: "running" }, false],
  ["plan-review-updated", { planReview: null }, true],
  ["SESSION_TITLE_UPDATED", { title: " " }, false],
  ["other", {}, false],
])("the custom event %s with %j counts: %s", (name, value, counts) => {
  expect(readCustomEvent({ name, value })).toEqual(counts ? { name, value } : null);
});

test("outcome counts add up", () => {
  // These add up to 2 + 1 = 3, so a `totalCount` of 3 passes below and 4 is refused with an issue
  // on `summary`.
  const counts = {
    fullySucceededCount: 2,
    fullyFailedCount: 1,
    partiallySucceededCount: 0,
    processingCount: 0,
    notExecutedCount: 0,
    stoppedCount: 0,
    unknownCount: 0,
  };
  const answer = (totalCount: number) => ({
    type: "chat-turn-action-executions-result",
    requestId: "r",
    sessionId: "s",
    turnId: "t",
    summary: { ...counts, totalCount },
    data: [],
  });
  expect(issuesOf(ChatTurnActionExecutionsResult, answer(3))).toEqual([]);
  expect(issuesOf(ChatTurnActionExecutionsResult, answer(4))).toEqual([
    "summary: Action outcome counts must add up to totalCount",
  ]);
});

test("executions are logged by id and status alone", () => {
  // `budget` plays the part of content that must not show up in the summary, and "stray" that of
  // an entry that isn't a record.
  const group = { contentList: [{ executionId: "e", executionStatus: null, budget: 35 }, "stray"] };
  // A null status stays null, an absent one becomes "missing", and an id that is an object becomes
  // "invalid", so its content isn't copied. "stray" yields no execution.
  expect(summarizeTurnActionExecutions({ actionList: [group, { executionId: { budget: 35 } }] })).toEqual({
    dataShape: "object",
    recordCount: 2,
    executions: [
      { executionId: "e", executionStatus: null, authorizationStatus: "missing" },
      { executionId: "invalid", executionStatus: "missing", authorizationStatus: "missing" },
    ],
  });
  // A list under `records` gives a null count, not 2.
  expect(summarizeTurnActionExecutions({ records: [{}, 5] }).recordCount).toBeNull();
});
