import { createContext, type ReactNode, use, useEffect, useState } from "react";
import { type ChatMessageSource, ChatRuntimeRegistry } from "./registry/ChatRuntimeRegistry.ts";

const RegistryContext = createContext<ChatRuntimeRegistry | null>(null);

/** Its runtimes live as long as it is mounted, which the shell makes one agent context. */
export function ChatRuntimeProvider({ transport, children }: { transport: ChatMessageSource; children: ReactNode }) {
  // React throws a first render away when a child suspends, so the registry listens only once this has mounted.
  const [registry] = useState(() => new ChatRuntimeRegistry(null));
  useEffect(() => registry.listenTo(transport), [registry, transport]);
  return <RegistryContext value={registry}>{children}</RegistryContext>;
}

export function useChatRuntimeRegistry(): ChatRuntimeRegistry {
  const registry = use(RegistryContext);
  if (!registry) throw new Error("useChatRuntimeRegistry must be used within <ChatRuntimeProvider>");
  return registry;
}
