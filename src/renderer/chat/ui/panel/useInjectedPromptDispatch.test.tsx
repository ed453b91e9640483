/*
 * Tests the hook that brings messages and content from other pages into a conversation. Input is
 * queued through openChat or the panel's store, then showVisit mounts the hook with a fake
 * transport, composer and send. From there a test changes the props or lets the model be named,
 * and looks at which of the ways out was taken: send, giveBack or applyContent.
 */
import { act, renderHook } from "@testing-library/react";
import { type ReactNode, StrictMode } from "react";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import * as sessionScope from "../../../shell/state/sessionScope.ts";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { useAssistantPanelStore } from "../../../workbench/assistant/useAssistantPanelStore.ts";
import { openChat } from "../../openers/openChat.ts";
import { ChatProvider } from "../../runtime/ChatProvider.tsx";
import type { ChatTransport, ModelSelection } from "../../runtime/transport/ChatTransport.ts";
import type { ChatComposerHandle } from "../composer/ChatComposerProps.ts";
import type { ComposerDraftStore } from "../composer/drafts/ComposerDraftStore.ts";
import * as drafts from "../composer/drafts/getComposerDraftStore.ts";
import { useInjectedPromptDispatch } from "./useInjectedPromptDispatch.ts";

const payload = { text: "Restock", data: {} };
const giveBack = vi.fn<ComposerDraftStore["giveBack"]>();

beforeEach(() => {
  // A real one would be drawn after the test has ended.
  vi.spyOn(toast, "warning").mockReturnValue(() => {});
  // The store belongs to the module and outlives a test, so input left in it would reach the next
  // one.
  useAssistantPanelStore.setState(useAssistantPanelStore.getInitialState());
  vi.spyOn(sessionScope, "getSessionScope").mockReturnValue({ accountId: "a1", companyId: "c1" });
  vi.spyOn(drafts, "getComposerDraftStore").mockReturnValue({ giveBack } as Partial<ComposerDraftStore> as never);
  giveBack.mockClear();
});

/** A visit whose agent names its model only when told to. */
function showVisit(initialProps: Partial<Parameters<typeof useInjectedPromptDispatch>[0]> = {}) {
  // Stays pending until nameModel resolves it, so a test can act while the hook is still waiting
  // for the model.
  const selection = Promise.withResolvers<ModelSelection>();
  const transport = { getModelSelection: () => selection.promise } as ChatTransport;
  const composer = { applyContent: vi.fn(() => true) };
  const send = vi.fn();
  const target = {
    visitKey: 0,
    sessionId: null,
    composerRef: { current: composer as Partial<ChatComposerHandle> as ChatComposerHandle },
    draftKey: "pending:p1" as const,
    isComposerReady: true,
    isFrozen: false,
    sendAllowed: true,
    send,
  };
  // In development StrictMode runs effects twice on mounting, so a hook that sent from each run
  // would fail the checks for exactly one call.
  const wrapper = ({ children }: { children: ReactNode }) => (
    <StrictMode>
      <ChatProvider transport={transport} revealLocalFile={() => {}}>
        {children}
      </ChatProvider>
    </StrictMode>
  );
  const { rerender, unmount } = renderHook((changes) => useInjectedPromptDispatch({ ...target, ...changes }), {
    wrapper,
    initialProps,
  });
  // The async act also lets the work that hangs on the promise finish before the test goes on.
  const nameModel = () =>
    act(async () =>
      selection.resolve({ selectedModelRef: "auto", selectedModelDisplayName: null, autoModeEnabled: true }),
    );
  return { composer, send, rerender, unmount, nameModel };
}

test("a message waits until it may go, and goes once although its conversation is mounted anew meanwhile", async () => {
  openChat({ payload, requestId: "r1" });
  const first = showVisit();
  // The first visit goes before its model is named, so the request has to be left for the second.
  first.unmount();
  const second = showVisit({ sendAllowed: false });
  await first.nameModel();
  await second.nameModel();
  // The model is known by now, and sendAllowed alone holds the message back.
  expect(second.send).not.toHaveBeenCalled();

  await act(async () => second.rerender({}));
  expect(second.send).toHaveBeenCalledExactlyOnceWith({ ...payload, modelRef: "auto" }, { requestId: "r1" });
  // The visit that is gone sends nothing even though its model was named later, and the message
  // isn't put into a draft as well.
  expect([first.send.mock.calls, giveBack.mock.calls]).toEqual([[], []]);
});

test("a message that a quit overtakes is given to the visit's draft at once", async () => {
  openChat({ payload });
  const { send, rerender, nameModel } = showVisit();
  // The freeze comes while the model is still unknown. The message must reach the draft without
  // waiting for it, and the later answer must not send it too.
  rerender({ isFrozen: true, sendAllowed: false });
  expect(giveBack.mock.calls).toEqual([[expect.anything(), "pending:p1", payload]]);
  await nameModel();
  expect(send).not.toHaveBeenCalled();
});

test("content waits for the stored draft, and stays out once its page no longer stands behind it", () => {
  const onApplyResult = vi.fn();
  // A canApply that returns false stands for a page that has withdrawn its content. The hook then
  // reports false and leaves the composer alone.
  const pendingInput = { dispatch: "focus", content: [], canApply: () => false, onApplyResult };
  useAssistantPanelStore.getState().openWithInput({ pendingInput });
  const { composer, rerender } = showVisit({ isComposerReady: false });
  expect(onApplyResult).not.toHaveBeenCalled();
  // Opens the gate for the draft; only now is the page asked and told the result.
  rerender({});
  expect([onApplyResult.mock.calls, composer.applyContent.mock.calls]).toEqual([[[false]], []]);
});

test("content that comes late leaves the focus to whoever writes elsewhere by then", () => {
  const field = document.body.appendChild(document.createElement("textarea"));
  onTestFinished(() => field.remove());
  // The first round runs with the focus free, the second with it in the textarea. Each queues its
  // own input and mounts a new visit, so that applyContent is counted from zero.
  for (const isWriting of [false, true]) {
    if (isWriting) field.focus();
    act(() => useAssistantPanelStore.setState({ pendingInput: { dispatch: "focus", content: [] } }));
    const { composer, unmount } = showVisit();
    const options = expect.objectContaining({ leavesFocus: isWriting });
    expect(composer.applyContent).toHaveBeenCalledExactlyOnceWith([], options);
    unmount();
  }
});
