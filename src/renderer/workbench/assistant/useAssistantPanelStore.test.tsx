/*
 * Checks the assistant panel's store together with the helpers in `biChatTarget.ts`: when the
 * visit number moves on, which late answers are dropped, how long input and analysis sessions are
 * kept, and where the cursor goes. The tests share one global store, which is put back to its
 * initial state before each of them.
 */
import { beforeEach, expect, test } from "vitest";
import { captureBiChatTarget, isBiChatTargetCurrent, shouldCreateBiChat } from "./biChatTarget.ts";
import { useAssistantPanelStore } from "./useAssistantPanelStore.ts";

/**
 * A getter and not a snapshot: each `panel()` reads the state that the calls before it have left.
 */
const panel = useAssistantPanelStore.getState;
beforeEach(() => useAssistantPanelStore.setState(useAssistantPanelStore.getInitialState()));

test("a new session is started only when the one on screen has been touched", () => {
  panel().startNewSession();
  expect(panel().newSessionKey).toBe(0);
  // Marks visit 0 as touched. The first of the two starts below therefore moves on to visit 1 and
  // clears the mark, and the second finds nothing to replace.
  panel().markNewSessionSubmitted(0);
  panel().startNewSession();
  panel().startNewSession();
  expect(panel()).toMatchObject({ newSessionKey: 1, newSessionSubmitted: false });
  panel().selectSession("a");
  // Selecting "a" began visit 2, so the number fits. The mark is still refused, because a selected
  // session isn't a new one.
  panel().markNewSessionSubmitted(2);
  expect(panel().newSessionSubmitted).toBe(false);
  panel().startNewSession();
  expect(panel()).toMatchObject({ newSessionKey: 3, selectedSessionId: null });
});

test("late answers of an earlier visit change nothing", () => {
  const target = captureBiChatTarget();
  expect([shouldCreateBiChat(panel(), false), shouldCreateBiChat(panel(), true)]).toEqual([true, false]);
  // Begins visit 1 even though visit 0 was untouched, unlike `startNewSession`.
  panel().openWithInput({ newSession: true });
  const before = panel();
  panel().markNewSessionSubmitted(0);
  panel().syncResolvedSessionId("late", 0);
  // Compares identity: a dropped answer must not call `set` at all, as that would make a new state
  // object.
  expect(panel()).toBe(before);
  expect([isBiChatTargetCurrent(target), shouldCreateBiChat(panel(), false)]).toEqual([false, false]);
});

test("an analysis context keeps its session until the company changes", () => {
  panel().openWithInput({ newSession: true, analysisSessionKey: "board", pendingInput: {} });
  // Without a visit number the current one counts, so the id is filed under the waiting "board".
  panel().syncResolvedSessionId("a");
  expect([panel().getAnalysisSessionId("board"), panel().pendingAnalysisSessionKey]).toEqual(["a", null]);
  panel().resetForNewContext();
  expect(panel().getAnalysisSessionId("board")).toBeNull();
  expect(panel()).toMatchObject({ resolvedNewSessionId: null, pendingInput: null, newSessionKey: 2 });
});

test("input without a session goes to the chat on screen, and is taken once", () => {
  const pendingInput = {};
  panel().selectSession("a");
  const target = captureBiChatTarget();
  // Sets nothing but the input, so the visit number stays and the captured target remains current.
  panel().openWithInput({ pendingInput });
  expect(isBiChatTargetCurrent(target)).toBe(true);
  expect(panel().consumePendingInput()).toBe(pendingInput);
  expect(panel().consumePendingInput()).toBeNull();
});

test("whoever chooses a chat writes there, once no dialog covers it", () => {
  document.body.innerHTML = `<dialog aria-modal="true" data-open><input></dialog>
    <div data-slot="chat"><div role="textbox" tabindex="0"></div></div>`;
  const field = document.querySelector("input");
  field?.focus();
  panel().selectSession("a");
  expect(document.activeElement).toBe(field);
  document.querySelector("dialog")?.removeAttribute("data-open");
  // The cursor moves within this call, so the test needn't wait for the second attempt on the
  // timer.
  panel().selectSession("b");
  expect(document.activeElement?.getAttribute("role")).toBe("textbox");
});
