import { RECORDED_WORDS, type RecordedWord, readRecording } from "@korvane/agent-core/testing";
import { expect, test } from "vitest";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import type { ChatRuntimeState } from "../state/ChatRuntimeState.ts";
import { ChatRuntimeRegistry } from "./ChatRuntimeRegistry.ts";
import { createPlayedTransport } from "./playedTransport.fixture.ts";

/** Plays the recording to a new chat, by the recorded clock. */
function statesOf(word: RecordedWord): ChatRuntimeState[] {
  let now = 0;
  const transport = createPlayedTransport();
  const registry = new ChatRuntimeRegistry(transport, { log: createRecordingLogger(), now: () => now });
  const runtime = registry.createDraftRuntime();
  const states: ChatRuntimeState[] = [];
  runtime.subscribe(({ state }) => states.push(state));
  for (const { t, dir, message } of readRecording(word)) {
    now = t;
    if (dir === "out") transport.deliver(message);
    else if (message.type === "chat-request") runtime.claimPendingRequest(message.requestId);
  }
  registry.dispose();
  return states;
}

/** The session's status, with whatever shows beside the messages. */
function describeState(state: ChatRuntimeState): string {
  const { control, waitingCards, modelRetry, runError, planReview } = state;
  const notices = [
    waitingCards.length > 0 && `${waitingCards.length} cards`,
    ...[...state.actionApprovalsByPartId.values()].map(({ authorizationStatus }) => authorizationStatus),
    ...[...state.subAgentStatuses.values()].map(({ status }) => `child ${status}`),
    modelRetry && `retry ${modelRetry.retryNumber} of ${modelRetry.maxRetries}`,
    runError?.errorCode,
    planReview?.state,
  ];
  return [control.sessionStatus, ...notices].filter(Boolean).join(", ");
}

const STORIES: Record<RecordedWord, string[]> = {
  hello: ["in_progress", "completed"],
  gap: ["in_progress", "completed"],
  ask: ["in_progress", "waiting, 3 cards", "in_progress, 3 cards", "in_progress", "completed"],
  approve: [
    "in_progress",
    "in_progress, pending",
    "in_progress, pending, pending",
    "waiting, 2 cards, pending, pending",
    "in_progress, 2 cards, pending, pending",
    "in_progress, pending, pending",
    "in_progress, allowed, pending",
    "in_progress, allowed, rejected",
    "completed, allowed, rejected",
  ],
  plan: ["in_progress", "completed", "completed, awaiting_decision"],
  agents: [
    "in_progress",
    "in_progress, child pending",
    "in_progress, child in_progress",
    "in_progress, child in_progress, child pending",
    "in_progress, child in_progress, child in_progress",
    "in_progress, child in_progress, child failed",
    "in_progress, child completed, child failed",
    "completed, child completed, child failed",
  ],
  fail: ["in_progress", "failed, MODEL_REQUEST_FAILED"],
  retry: ["in_progress", "in_progress, retry 1 of 2", "in_progress", "completed"],
};

test.each(RECORDED_WORDS)("the recorded run of %s goes through its states in order", (word) => {
  const story = statesOf(word).map(describeState);
  expect(story.filter((step, index) => step !== story[index - 1])).toEqual(STORIES[word]);
});
