import type { ChatSnapshotResult } from "@korvane/protocol";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { openBiCardInCurrentChat } from "../../src/renderer/chat/openers/openBiCardInCurrentChat.ts";
import { openChat } from "../../src/renderer/chat/openers/openChat.ts";
import { snapshotToUiMessages } from "../../src/renderer/chat/runtime/messages/snapshotToUiMessages.ts";
import { MessageThread } from "../../src/renderer/chat/ui/thread/MessageThread.tsx";

/** What the pages beside the chat call. A test calls it in their place; the rest of the window is the real one. */
const besideTheChat = { openChat, openBiCardInCurrentChat, drawThreadAlone };

declare global {
  interface Window {
    besideTheChat: typeof besideTheChat;
  }
}

export function addStandIns(): void {
  window.besideTheChat = besideTheChat;
}

/** With no panel around it. Returns the function that takes it away. */
function drawThreadAlone({ messages, turns }: ChatSnapshotResult, container: HTMLElement): () => void {
  const root = createRoot(container);
  const records = snapshotToUiMessages(messages, turns);
  flushSync(() =>
    root.render(
      <MessageThread {...records} sessionStatus="completed" isStreaming={false} onFeedback={async () => {}} />,
    ),
  );
  return () => root.unmount();
}
