import { SCENARIO_WORDS, type TestWindow } from "@korvane/agent-core/testing";
import { describe, expect, test } from "vitest";
import { snapshotToUiMessages } from "../messages/snapshotToUiMessages.ts";
import { type ChatWindow, patiently, shownOf, startChatAgent } from "./chatOnRealAgent.fixture.tsx";

async function storedIn(elsewhere: TestWindow, sessionId: string | null) {
  const { messages, turns } = await elsewhere.snapshot(sessionId ?? "");
  return shownOf(snapshotToUiMessages(messages, turns).messages);
}

/** Sends the text, gives its cards their first answers, and waits until the snapshot holds the turn's end. */
async function play(window: ChatWindow, text: string): Promise<void> {
  const endedTurns = () => window.visit().session?.snapshot?.turns.filter(({ endedAt }) => endedAt).length ?? 0;
  const before = endedTurns();
  window.send(text);
  await expect
    .poll(() => {
      const { waitingId, waitingCards, sendWaitingAnswer, canSend } = window.view();
      const answers = waitingCards.map(({ id, options }) => ({
        cardId: id,
        actionId: "allow_once",
        selectedOptionIds: options?.slice(0, 1).map((option) => option.id),
      }));
      if (waitingId) sendWaitingAnswer(waitingId, answers);
      return canSend && endedTurns() > before;
    }, patiently)
    .toBe(true);
}

/** No text that was ever on screen was doubled, had a hole, or was shorter than it had been. */
function expectTextOnlyGrew(window: ChatWindow): void {
  const texts = new Map<string, string>();
  for (const { messages } of window.visit().drawn) {
    for (const { id, parts } of shownOf(messages)) {
      const text = parts
        .filter((part) => typeof part === "string")
        .join("")
        .replaceAll(")", "");
      expect(text.slice(0, texts.get(id)?.length ?? 0)).toBe(texts.get(id) ?? "");
      texts.set(id, text);
    }
  }
}

/**
 * The snapshot wins on screen, so the client is asked apart. A run that was over before the page's next frame reaches
 * it only as the next run begins.
 */
async function expectStreamedBeforeNextRun(window: ChatWindow, stored: ReturnType<typeof shownOf>): Promise<void> {
  window.send("slow");
  await window.until({ isStreaming: true });
  const turnOf = ({ id }: { id: string }) => id.split(":")[0];
  const earlier = new Set(stored.map(turnOf));
  const streamed = () => shownOf(window.visit().chat?.getState().messages ?? []);
  await expect.poll(() => streamed().filter((message) => earlier.has(turnOf(message))), patiently).toEqual(stored);
  expect(window.shown().slice(0, stored.length)).toEqual(stored);
}

const windowsOnOneSession = async (options: Parameters<typeof startChatAgent>[0]) => {
  const { elsewhere, openWindow } = await startChatAgent(options);
  const { sessionId } = await elsewhere.run("hello");
  const [asking, watching] = [openWindow(), openWindow()];
  await Promise.all([asking.show(sessionId), watching.show(sessionId)]);
  return { elsewhere, openWindow, sessionId, asking, watching };
};

test.each([
  ...SCENARIO_WORDS.map((word) => ({ word, continuesInNewTurn: false })),
  ...["ask", "approve"].map((word) => ({ word, continuesInNewTurn: true })),
])("$word is the same streamed, stored and watched (new turn: $continuesInNewTurn)", async ({ word, ...options }) => {
  const { elsewhere, sessionId, asking, watching } = await windowsOnOneSession({ speed: 0.02, ...options });
  await play(asking, word);
  await expect.poll(() => asking.view().sessionStatus, patiently).toBe(word === "fail" ? "failed" : "completed");
  const stored = await storedIn(elsewhere, sessionId);
  await expect.poll(asking.shown, patiently).toEqual(stored);
  await expect.poll(watching.shown, patiently).toEqual(stored);
  await watching.until({ canSend: true, isStreaming: false, isRequestPending: false, waitingId: null });
  expect(asking.visit().session?.runtimeKey).toMatch(/recovery-0$/);
  for (const window of [asking, watching]) expectTextOnlyGrew(window);

  await expectStreamedBeforeNextRun(asking, stored);
});

test("cards that wait stand in their stored place for a window that opens late", async () => {
  const { elsewhere, openWindow, sessionId, asking } = await windowsOnOneSession({ speed: 0.02 });
  asking.send("approve");
  await asking.until({ sessionStatus: "waiting" });
  const late = openWindow();
  await late.show(sessionId);
  await expect.poll(late.shown, patiently).toEqual(await storedIn(elsewhere, sessionId));
});

describe.each(["gap", "epoch", "break", "resync"])("after the fault %s", (word) => {
  test("a new chat has every word once, recovers at most once, and takes the next message", async () => {
    const { elsewhere, openWindow } = await startChatAgent({ speed: 0.1 });
    const window = openWindow();
    await window.show();
    await play(window, word);
    await play(window, "hello");
    await expect.poll(window.shown, patiently).toEqual(await storedIn(elsewhere, window.view().resolvedSessionId));
    expect(window.visit().session?.runtimeKey).toMatch(word === "gap" || word === "epoch" ? /-1$/ : /-0$/);
    expectTextOnlyGrew(window);
    expect(window.visit().tracked.map(({ name }) => name)).toEqual(["message_sent", "message_sent"]);
  });

  test("so have both windows of a session", async () => {
    const { elsewhere, sessionId, asking, watching } = await windowsOnOneSession({ speed: 0.1 });
    await play(asking, word);
    await watching.until({ canSend: true });
    await expect.poll(watching.shown, patiently).toEqual(await storedIn(elsewhere, sessionId));
    await play(watching, "hello");
    for (const window of [asking, watching]) {
      await expect.poll(window.shown, patiently).toEqual(await storedIn(elsewhere, sessionId));
      expectTextOnlyGrew(window);
    }
  });
});

test.each(["REASONING_MESSAGE_CONTENT", "TOOL_CALL_START", "TEXT_MESSAGE_CONTENT"] as const)(
  "a window that opens at %s continues the parts of its snapshot",
  async (type) => {
    const { elsewhere, openWindow } = await startChatAgent({ speed: 0.5 });
    const { sessionId } = await elsewhere.send("hello");
    await elsewhere.until(type);
    const window = openWindow();
    await window.show(sessionId);
    await elsewhere.until("TURN_FINALIZED");
    const stored = await storedIn(elsewhere, sessionId);
    await expect.poll(window.shown, patiently).toEqual(stored);
    expectTextOnlyGrew(window);
    await expectStreamedBeforeNextRun(window, stored);
  },
);
