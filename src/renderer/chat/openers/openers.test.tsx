import { makeBoardReference } from "@korvane/protocol/testing";
import { beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import * as sessionScope from "../../shell/state/sessionScope.ts";
import { toast } from "../../ui-kit/feedback/toast.ts";
import { useAssistantPanelStore } from "../../workbench/assistant/useAssistantPanelStore.ts";
import { useWorkbenchLayoutBoundStore } from "../../workbench/layout/useWorkbenchLayoutBoundStore.ts";
import type { ComposerDraftStore } from "../ui/composer/drafts/ComposerDraftStore.ts";
import * as drafts from "../ui/composer/drafts/getComposerDraftStore.ts";
import { openBiCardInCurrentChat } from "./openBiCardInCurrentChat.ts";
import { openChat } from "./openChat.ts";
import { type ComposerInput, pendingInputOf } from "./PendingInput.ts";

const panel = useAssistantPanelStore.getState;
const isVisible = () => useWorkbenchLayoutBoundStore.getState().layoutState.assistant.visible;
const workAt = (companyId: string) =>
  vi.spyOn(sessionScope, "getSessionScope").mockReturnValue({ accountId: "a1", companyId });
const payload = { text: "Restock", data: {} };
const giveBack = vi.fn<ComposerDraftStore["giveBack"]>();

beforeEach(() => {
  // A real one would be drawn after the test has ended.
  vi.spyOn(toast, "warning").mockReturnValue(() => {});
  useAssistantPanelStore.setState(useAssistantPanelStore.getInitialState());
  useWorkbenchLayoutBoundStore.getState().setAssistantVisible(false);
  workAt("c1");
  vi.spyOn(drafts, "getComposerDraftStore").mockReturnValue({ giveBack } as Partial<ComposerDraftStore> as never);
  giveBack.mockClear();
});

describe("openChat", () => {
  test("content to send becomes the message that a composer would make, with its skills numbered", () => {
    const skill = { type: "skill", skillId: "restock" } as const;
    const content = [skill, { type: "text", value: "then " }, { ...skill, slug: "again", source: "personal" }] as const;
    openChat({ newSession: true, dispatch: "send", content: [...content], sessionMode: "plugin_install" });
    expect(isVisible()).toBe(true);
    expect(panel().pendingInput).toMatchObject({
      payload: {
        text: "/restock then /again",
        sessionMode: "plugin_install",
        requestedSkills: [
          { id: "restock-1", order: 1 },
          { id: "restock-2", order: 2, source: "personal" },
        ],
      },
    });
  });

  test.each<{ dispatch: "send" | "focus" }>([{ dispatch: "send" }, { dispatch: "focus" }])(
    "a double click asks once, also when the first click's $dispatch has been taken",
    ({ dispatch }) => {
      vi.useFakeTimers();
      onTestFinished(() => void vi.useRealTimers());
      const ask = (value: string) => openChat({ newSession: true, dispatch, content: [{ type: "text", value }] });
      ask("Make a task");
      const first = panel().pendingInput;
      vi.advanceTimersByTime(5000);
      ask("Make a task");
      expect([panel().pendingInput, panel().newSessionKey]).toEqual([first, 1]);

      ask("Make a skill");
      pendingInputOf(panel())?.dispatch === "send" && Object.assign(panel().pendingInput ?? {}, { isTaken: true });
      panel().consumePendingInput();
      vi.advanceTimersByTime(120);
      ask("Make a skill");
      expect([panel().pendingInput, panel().newSessionKey]).toEqual([null, 2]);
      vi.advanceTimersByTime(1000);
      ask("Make a skill");
      expect(panel().newSessionKey).toBe(3);
    },
  );

  test("asking for the file picker never sends, and a lease that has run out opens nothing", () => {
    const contextLease = { accountId: "a1", companyId: "c1", contextLifecycleGeneration: 1, isCurrent: () => false };
    openChat({ payload, contextLease });
    expect([isVisible(), panel().pendingInput]).toEqual([false, null]);
    openChat({ dispatch: "send", openFilePicker: true });
    expect(panel().pendingInput).toMatchObject({ dispatch: "focus", content: [], openFilePicker: true });
  });

  test.each([
    { when: "the user turns to another session", act: () => panel().selectSession("other"), key: "session:other" },
    { when: "another opener takes its place", act: () => openChat({ newSession: true }), key: "new" },
    { when: "the agent starts anew", act: () => panel().resetForNewContext(), key: "new" },
    { when: "the company changes", act: () => workAt("c2") && panel().resetForNewContext(), key: "new" },
  ])(
    "a waiting message isn't sent when $when: it stays in the composer, and its sender hears of it",
    ({ act, key }) => {
      const onSendFailed = vi.fn();
      openChat({ sessionId: "s1", payload, onSendFailed });
      act();
      expect(panel().pendingInput).toBeNull();
      expect(giveBack).toHaveBeenCalledExactlyOnceWith({ accountId: "a1", companyId: "c1" }, key, payload);
      expect(onSendFailed).toHaveBeenCalledOnce();
    },
  );
});

describe("a board's card", () => {
  test("opens a new session in an assistant that was never used, and a second one doesn't push it out", async () => {
    const handedOver = openBiCardInCurrentChat(makeBoardReference());
    expect(await openBiCardInCurrentChat(makeBoardReference())).toBe(false);
    const input = pendingInputOf(panel()) as ComposerInput;
    expect([isVisible(), panel().newSessionKey, input.canApply?.()]).toEqual([true, 1, true]);
    panel().consumePendingInput();
    input.onApplyResult?.(true);
    expect(await handedOver).toBe(true);
  });

  test.each([
    { when: "the user turns to another session", act: () => panel().selectSession("other") },
    { when: "no composer takes it in time", act: () => vi.advanceTimersByTime(4000) },
  ])("is withdrawn when $when", async ({ act }) => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const handedOver = openBiCardInCurrentChat(makeBoardReference());
    act();
    expect([await handedOver, panel().pendingInput]).toEqual([false, null]);
  });

  test("is refused without its board", async () => {
    const card = makeBoardReference({ locatorType: "nodeId", context: undefined });
    await expect(openBiCardInCurrentChat(card)).rejects.toThrow("require a source board URL");
  });
});
