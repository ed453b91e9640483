import { useState } from "react";
import type { ChatEnvironment } from "../shell/slots/ChatSlots.ts";
import { ChatRuntimeProvider } from "./runtime/ChatRuntimeProvider.tsx";
import type { ChatMessageSource } from "./runtime/registry/ChatRuntimeRegistry.ts";
import { ToolPresentationContext } from "./runtime/ToolPresentationContext.ts";

/** What the shell mounts around the workbench, anew for each agent context. */
export function ChatProviders({ toolPresentationSnapshot, children }: ChatEnvironment) {
  const [transport] = useState(listenOnlyTransport);
  return (
    <ToolPresentationContext value={toolPresentationSnapshot}>
      <ChatRuntimeProvider transport={transport}>{children}</ChatRuntimeProvider>
    </ToolPresentationContext>
  );
}

/** The chat transport, which also sends and asks, is still to be built. Until then the runtimes hear the bridge itself. */
function listenOnlyTransport(): ChatMessageSource {
  const { onEvent, onError, onCancelResult } = window.agentAPI.chat;
  return { onChatEvent: onEvent, onChatError: onError, onCancelResult };
}
