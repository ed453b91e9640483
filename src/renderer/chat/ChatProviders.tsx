/*
 * Picks the chat's transport, loads the model catalog through it, and hands both to the chat and
 * its runtimes.
 */
import { useState } from "react";
import { createFeedbackSyncHandler } from "../shell/chat-environment/turnFeedback.ts";
import type { ChatEnvironment } from "../shell/slots/ChatSlots.ts";
import { ChatProvider } from "./runtime/ChatProvider.tsx";
import { ChatRuntimeProvider } from "./runtime/ChatRuntimeProvider.tsx";
import { AgentChatTransport } from "./runtime/transport/AgentChatTransport.ts";
import type { ChatTransport } from "./runtime/transport/ChatTransport.ts";
import { MockChatTransport } from "./runtime/transport/mock/MockChatTransport.ts";
import { useModelCatalogQuery } from "./ui/composer/models/useModelCatalogQuery.ts";

/** What the shell mounts around the workbench, anew for each agent context. */
export function ChatProviders({ modelCatalogScope, modelCatalogEnabled, children, ...environment }: ChatEnvironment) {
  // The initializer's result is kept for as long as the component is mounted, so re-renders don't
  // change the transport under running chats. A new mount makes a new one.
  const [transport] = useState(createChatTransport);
  const modelCatalog = useModelCatalogQuery(transport, modelCatalogScope, modelCatalogEnabled);
  return (
    <ChatProvider {...environment} transport={transport} modelCatalog={modelCatalog}>
      <ChatRuntimeProvider>{children}</ChatRuntimeProvider>
    </ChatProvider>
  );
}

function createChatTransport(): ChatTransport {
  // The empty object covers a window without agentAPI, such as a plain browser page, which then
  // gets the mock. The choice rests on chat alone; control is passed on as it is.
  const { chat, control } = window.agentAPI ?? {};
  return chat ? new AgentChatTransport(chat, control, { createFeedbackSyncHandler }) : new MockChatTransport();
}
