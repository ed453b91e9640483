import { act, renderHook } from "@testing-library/react";
import { type ReactNode, StrictMode } from "react";
import { beforeEach, expect, test, vi } from "vitest";
import * as sessionScope from "../../../shell/state/sessionScope.ts";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { useAssistantPanelStore } from "../../../workbench/assistant/useAssistantPanelStore.ts";
import { openChat } from "../../openers/openChat.ts";
import { ChatProvider } from "../../runtime/ChatProvider.tsx";
import { takeUnsentMessages } from "../../runtime/requests/unsentMessages.ts";
import type { ChatTransport, ModelSelection } from "../../runtime/transport/ChatTransport.ts";
import type { ChatComposerHandle } from "../composer/ChatComposerProps.ts";
import { useInjectedPromptDispatch } from "./useInjectedPromptDispatch.ts";

const fileNamed = (name: string) => ({ name, path: `/files/${name}` });
const payload = { text: "Restock", data: { context: { files: [fileNamed("stock.csv")] } } };

beforeEach(() => {
  // A real one would be drawn after the test has ended.
  vi.spyOn(toast, "warning").mockReturnValue(() => {});
  useAssistantPanelStore.setState(useAssistantPanelStore.getInitialState());
  vi.spyOn(sessionScope, "getSessionScope").mockReturnValue({ accountId: "a1", companyId: "c1" });
  takeUnsentMessages();
});

/** A visit whose agent names its model only when told to. */
function showVisit(initialProps: Partial<Parameters<typeof useInjectedPromptDispatch>[0]> = {}) {
  const selection = Promise.withResolvers<ModelSelection>();
  const transport = { getModelSelection: () => selection.promise } as ChatTransport;
  const composer = {
    getPayload: () => ({ text: "half a thought", data: { context: { files: [fileNamed("mine.pdf")] } } }),
    restorePayload: vi.fn(),
    applyContent: vi.fn(() => true),
  };
  const send = vi.fn();
  const target = {
    visitKey: 0,
    sessionId: null,
    composerRef: { current: composer as Partial<ChatComposerHandle> as ChatComposerHandle },
    isComposerReady: true,
    isComposerLocked: false,
    isFrozen: false,
    sendAllowed: true,
    send,
  };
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
  const nameModel = () =>
    act(async () =>
      selection.resolve({ selectedModelRef: "auto", selectedModelDisplayName: null, autoModeEnabled: true }),
    );
  return { composer, send, rerender, unmount, nameModel };
}

test("a message waits until it may go, and goes once although its conversation is mounted anew meanwhile", async () => {
  openChat({ payload, requestId: "r1" });
  const first = showVisit();
  first.unmount();
  const second = showVisit({ sendAllowed: false });
  await first.nameModel();
  await second.nameModel();
  expect(second.send).not.toHaveBeenCalled();

  await act(async () => second.rerender({}));
  expect(second.send).toHaveBeenCalledExactlyOnceWith({ ...payload, modelRef: "auto" }, { requestId: "r1" });
  expect([first.send.mock.calls, takeUnsentMessages()]).toEqual([[], []]);
});

test("a message that a quit overtakes stands in the composer at once, in front of what was there", async () => {
  openChat({ payload });
  const { composer, send, rerender, nameModel } = showVisit();
  rerender({ isFrozen: true, sendAllowed: false });
  expect(composer.restorePayload.mock.calls).toMatchObject([
    [
      {
        text: "Restock\n\nhalf a thought",
        data: { context: { files: [{ name: "stock.csv" }, { name: "mine.pdf" }] } },
      },
    ],
  ]);
  await nameModel();
  expect(send).not.toHaveBeenCalled();
});

test("content waits for the stored draft, and stays out once its page no longer stands behind it", () => {
  const onApplyResult = vi.fn();
  const pendingInput = { dispatch: "focus", content: [], canApply: () => false, onApplyResult };
  useAssistantPanelStore.getState().openWithInput({ pendingInput });
  const { composer, rerender } = showVisit({ isComposerReady: false });
  expect(onApplyResult).not.toHaveBeenCalled();
  rerender({});
  expect([onApplyResult.mock.calls, composer.applyContent.mock.calls]).toEqual([[[false]], []]);
});
