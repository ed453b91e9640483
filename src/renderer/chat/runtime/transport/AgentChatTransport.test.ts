/*
 * Checks how AgentChatTransport passes calls to the bridge and reads what comes back, using plain
 * stub objects in place of the bridge's chat and control parts. A test hands over only the members
 * its calls touch, and `transportOver` casts them to the constructor's types. The default-model
 * lookup runs over such a transport, while the normalizing of a session's detail is called
 * directly. Console info and warn lines are caught before each test, so that a test can also look
 * at what was logged.
 */
import { BUILT_IN_SOURCE, type ChatSessionDetail } from "@korvane/protocol";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { changeLanguage } from "../../../i18n/i18n.ts";
import { AgentChatTransport } from "./AgentChatTransport.ts";
import { normalizeSessionDetail } from "./normalizeSessionDetail.ts";
import { resolveDefaultModel } from "./resolveDefaultModel.ts";

type Arguments = ConstructorParameters<typeof AgentChatTransport>;

/**
 * One spy takes both levels, so an assertion needn't know which of the two a line was written
 * with. It is cleared before each test, and `console.error` is left as it is.
 */
const logged = vi.fn();
beforeEach(() => {
  logged.mockClear();
  for (const level of ["info", "warn"] as const) vi.spyOn(console, level).mockImplementation(logged);
});
// The history test switches to fake timers. Putting the real ones back here works even when an
// assertion fails halfway, and a later test that waits would otherwise hang.
afterEach(() => void vi.useRealTimers());

/**
 * Without `control`, the transport is built as for a window that has no control bridge, which the
 * "unavailable" case below relies on.
 */
function transportOver(chat: object, control?: (call: { action: string }) => Promise<unknown>, options?: Arguments[2]) {
  return new AgentChatTransport(chat as Arguments[0], control as Arguments[1], options);
}

test("a stop without a request of this window's goes to the session alone, and its failure to nobody", () => {
  const [cancel, control] = [vi.fn(), vi.fn().mockRejectedValue(new Error("gone"))];
  // Taking the method off its object is part of the check: the members are arrow functions held in
  // fields, so they work without `this`.
  const { sendCancel } = transportOver({ cancel }, control);
  // An empty request id skips `chat.cancel` and leaves only the session's stop. The next call is
  // the reverse: without a session id it never reaches `control`. The rejection from `control`
  // would surface as an unhandled one if the transport didn't catch it.
  sendCancel({ type: "chat-cancel", requestId: "", sessionId: "s" });
  sendCancel({ type: "chat-cancel", requestId: "r" });
  expect(cancel.mock.calls).toEqual([[{ type: "chat-cancel", requestId: "r" }]]);
  expect(control.mock.calls).toEqual([[{ resource: "session", action: "stop", params: { id: "s" } }]]);
});

test("a snapshot is asked for only once the one before it is answered, so that it can't get that answer", async () => {
  let fail = (_error: Error) => {};
  const getSnapshot = vi.fn().mockResolvedValue({ atSeq: 2, messages: [], turns: [] });
  // The first request hangs until `fail` is called. The bridge is called synchronously within
  // `transport.getSnapshot`, so `fail` already holds the real `reject` when it is used below.
  getSnapshot.mockImplementationOnce(() => new Promise((_resolve, reject) => (fail = reject)));
  const transport = transportOver({ getSnapshot });
  const [first, second] = [transport.getSnapshot("s"), transport.getSnapshot("s")];
  await transport.getSnapshot("another");
  // The second call for "s" is still queued here, while the one for "another" has gone straight
  // through, because the queue is kept for each session.
  expect(getSnapshot.mock.calls.map(([id]) => id)).toEqual(["s", "another"]);
  // The rejection must reach the first caller only. The queued call starts after a failure just as
  // after a success, and gets the default answer with `atSeq` 2.
  fail(new Error("late"));
  await expect(first).rejects.toThrow("late");
  expect(await second).toMatchObject({ atSeq: 2 });
});

test("history calls share one request, which ends after 15 s", async () => {
  vi.useFakeTimers();
  const chat = { getHistory: vi.fn(), onHistoryResult: () => () => {} };
  const { getHistory } = transportOver(chat);
  const ask = () => getHistory({ type: "chat-history-get", sessionId: "s" }).catch(({ message }) => message);
  const both = Promise.all([ask(), ask()]);
  await vi.advanceTimersByTimeAsync(15_000);
  expect(await both).toEqual(Array(2).fill("[chat-history] timeout: no response for sessionId=s"));
  // The timeout has to clear the pending entry. If it stayed, this third call would join the
  // rejected promise and the count would remain 1.
  void ask();
  expect(chat.getHistory).toHaveBeenCalledTimes(2);
});

test("feedback is copied to the cloud only once the agent has it, and the copy's failure is only logged", async () => {
  const sync = vi.fn().mockRejectedValue(new Error("offline"));
  const submit = vi.fn().mockRejectedValueOnce(new Error("refused"));
  const transport = transportOver({ submitFeedback: submit }, undefined, { createFeedbackSyncHandler: () => sync });
  const context = { feedbackSurface: "turn_end", terminalStatus: "completed" } as const;
  const rate = () => transport.submitFeedback("s", "t", "down", ["slow"], "private words", context);
  // Three ratings follow: the first is refused by the agent, the second is a bare "up" without
  // tags or context, and the third is accepted with both. Only the third is expected to reach
  // `sync`.
  await expect(rate()).rejects.toThrow("refused");
  await transport.submitFeedback("s", "t", "up");
  await rate();
  // Submitting resolves even though the copy fails, so the log line may come later than the
  // awaited call and has to be polled for.
  await expect.poll(() => logged).toHaveBeenCalledWith("[feedback] cloud sync failed", expect.anything());
  expect(sync.mock.calls).toEqual([
    [{ sessionId: "s", turnId: "t", value: "down", tags: ["slow"], reason: "private words", ...context }],
  ]);
  expect(JSON.stringify(logged.mock.calls)).not.toContain("private");
});

test("control answers are read with care, and refusals keep their words", async () => {
  const answering = (answer: object) => transportOver({}, async () => answer);
  const skills = [{ name: "" }, { name: "a", source: " " }, { name: "b", source: "personal", enabled: false }];
  // The nameless skill is dropped, a source of blanks is left out, and `enabled` appears only
  // where it is false.
  expect(await answering({ ok: true, data: skills }).getSkillList()).toEqual([
    { id: "a", name: "a", slug: "a", description: "" },
    { id: "b", name: "b", slug: "b", description: "", source: "personal", enabled: false },
  ]);
  const builtIn = [{ name: "skill-creator", description: "Creates a skill", source: BUILT_IN_SOURCE }];
  // The language is shared by the whole module, so its reset is registered before the change and
  // runs even if the test fails.
  onTestFinished(() => changeLanguage("en"));
  await changeLanguage("zh-CN");
  expect(await answering({ ok: true, data: builtIn }).getSkillList()).toMatchObject([
    { id: "skill-creator", name: "技能创建", slug: "skill-creator", description: expect.stringMatching(/^创建或修改/) },
  ]);
  await expect(answering({ ok: true, data: {} }).getSkillList()).rejects.toThrow("skill list response is invalid");
  // An error without a message falls back to the text made from the action, while "No" below
  // passes unchanged.
  await expect(answering({ ok: false, error: {} }).listModels()).rejects.toThrow("model.list failed");
  await expect(answering({ ok: false, error: { message: "No" } }).setModel("m")).rejects.toThrow("No");
  await expect(transportOver({}).listModels()).rejects.toThrow("Model control is unavailable");
  // Only a literal `true` switches auto mode on, so "yes" reads as false, and the missing model
  // name becomes null.
  const selection = { selectedModel: { modelRef: "m" }, autoModeEnabled: "yes" };
  expect(await answering({ ok: true, data: selection }).getModelSelection()).toEqual({
    selectedModelRef: "m",
    selectedModelDisplayName: null,
    autoModeEnabled: false,
  });
});

test.each([
  { code: "TIMEOUT", models: [], expected: { modelRef: null, retryable: true } },
  { code: "OTHER", models: [], expected: { modelRef: null, retryable: false } },
  { code: "TIMEOUT", models: [{ modelRef: "m", displayName: "M" }], expected: { modelRef: "m", retryable: false } },
])("without a selection ($code) the default model is the catalog's first", async ({ code, models, expected }) => {
  const transport = transportOver({}, async ({ action }) => {
    // The bridge itself throws here, rather than answering with `ok: false`, so the error arrives
    // with its `code`. With an empty catalog, TIMEOUT is retryable and OTHER is not; once the
    // catalog has a model, even TIMEOUT needs no retry.
    if (action === "get") throw Object.assign(new Error("failed"), { code });
    return { ok: true, data: { models } };
  });
  expect(await resolveDefaultModel(transport, "s")).toMatchObject({ ...expected, catalog: models });
});

test("what is half there in a session's detail counts as not there", () => {
  const given = {
    storeId: "dropped",
    activeTurn: { status: "running" },
    agent: { id: "a" },
    pageRefs: [{ pageId: " p ", title: " P " }, { pageId: "q" }],
    waiting: { waitingId: "w", cards: [{ id: "c", title: " " }] },
    planReview: {
      reviewId: "r",
      sourceMessageId: "m",
      state: "awaiting_decision",
      interaction: { id: "i", state: "pending" },
      document: { filePath: "plan.md", writable: true },
    },
  };
  const detail = normalizeSessionDetail(given as unknown as ChatSessionDetail);
  expect(detail).toMatchObject({ activeTurn: null, waiting: null, planReview: null, canSend: true });
  // Matching an array also compares its length, so this shows that the page without a title is
  // dropped, besides the trimming of the other. A missing `updatedAt` becomes the start of the
  // epoch.
  expect(detail).toMatchObject({ pageRefs: [{ pageId: "p", title: "P" }], updatedAt: "1970-01-01T00:00:00.000Z" });
  expect(Object.keys(detail)).toEqual(expect.not.arrayContaining(["storeId", "agent"]));
});
