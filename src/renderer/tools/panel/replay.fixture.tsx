/*
 * Builds stored message parts and renders the replay on a mock transport that the test controls.
 * showReplay keeps the pending history and the current listener in two variables, and the
 * functions it returns settle the one and call the other. The history never answers by itself, so
 * the replay stays loading until a test calls answerHistory or failHistory.
 */
import type { ChatEventMessage, ChatHistoryResult, ChatMessagePart, ChatRunEventBody } from "@korvane/protocol";
import { act, render } from "@testing-library/react";
import type { ComponentProps } from "react";
import { ChatProvider } from "../../chat/runtime/ChatProvider.tsx";
import { MockChatTransport } from "../../chat/runtime/transport/mock/MockChatTransport.ts";
import { ToolPanelView } from "./ToolPanelView.tsx";

type Readers = Pick<ComponentProps<typeof ChatProvider>, "readCsvPage" | "readLocalText">;

export function callPart(toolCallId: string, toolName: string, fields: object = {}): ChatMessagePart {
  // Running by default, so live events are laid over it unless fields give it an ending.
  const call = { partId: toolCallId, toolCallId, toolName, state: "input-streaming", status: "running" } as const;
  return { type: "tool-call", ...call, ...fields };
}

export function resultPart(toolCallId: string, toolName: string, data: unknown, fields: object = {}): ChatMessagePart {
  // The same toolCallId as the call's is what joins the two. Since fields come last, they can
  // replace ok or the whole output.
  const result = { partId: `${toolCallId}:result`, toolCallId, toolName, ok: true, output: { ok: true, data } };
  return { type: "tool-result", state: "output-available", ...result, ...fields };
}

/** The replay of a session whose history is answered, and whose events come, when the test says. */
export function showReplay(readers: Readers = {}) {
  let history = Promise.withResolvers<ChatHistoryResult>();
  // Does nothing until the view subscribes. A later subscription takes the place of the former.
  let listener = (_: ChatEventMessage) => {};
  const transport = new MockChatTransport();
  transport.getHistory = () => {
    // A promise settles only once, so each request needs its own; otherwise a retry after a
    // failure could not be answered.
    history = Promise.withResolvers();
    return history.promise;
  };
  const events = {
    // No earlier events, so all that is live comes through emit.
    getToolEventHistory: () => [],
    onChatEvent(given: typeof listener) {
      listener = given;
      return () => {};
    },
  };
  // Each call makes a new request id, so focus asks anew even for the same call. Without an id
  // nothing is sought.
  const view = (focusToolCallId?: string) => (
    <ChatProvider transport={transport} revealLocalFile={() => {}} {...readers}>
      <ToolPanelView {...{ transport, events, focusToolCallId }} sessionId="s" focusRequestId={crypto.randomUUID()} />
    </ChatProvider>
  );
  const { rerender } = render(view());
  return {
    focus: (toolCallId: string) => rerender(view(toolCallId)),
    // Inside act, so React has drawn the change before the test reads the page.
    emit: (event: ChatRunEventBody) => act(() => listener({ event } as ChatEventMessage)),
    answerHistory: (...parts: ChatMessagePart[]) =>
      act(async () => history.resolve({ messages: [{ parts }] } as ChatHistoryResult)),
    // The async act also lets the code that waits on the promise run, so the failed state is drawn
    // when this returns.
    failHistory: () => act(async () => history.reject(new Error("EIO"))),
  };
}

/**
 * Undefined while the slot isn't drawn, as during loading.
 */
export const slotText = (slot: "header" | "result" | "timeline") =>
  document.querySelector(`[data-slot=replay-${slot}]`)?.textContent;
