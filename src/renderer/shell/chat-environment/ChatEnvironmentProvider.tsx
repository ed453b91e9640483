import { Fragment, type ReactNode } from "react";
import { useShellSlots } from "../slots/shellSlots.ts";
import { useReadyScope } from "../state/sessionScope.ts";
import { useAppState } from "../state/useAppStateStore.ts";
import { localFiles } from "./localFiles.ts";
import { useChatEnvironmentStore } from "./useChatEnvironmentStore.ts";

/** Gives the chat its surroundings. Every new agent context mounts the chat runtime, and all inside it, anew. */
export function ChatEnvironmentProvider({ children }: { children: ReactNode }) {
  const ChatProviders = useShellSlots((slots) => slots.ChatProviders);
  const { generation, toolPresentation } = useChatEnvironmentStore();
  const { accountId, companyId } = useAppState(({ session }) => session);
  const isReady = useReadyScope() !== null;
  const key = generation ?? "initial";
  if (!ChatProviders) return <Fragment key={key}>{children}</Fragment>;
  return (
    <ChatProviders
      key={key}
      {...localFiles}
      toolPresentationSnapshot={toolPresentation?.snapshot}
      modelCatalogScope={JSON.stringify([accountId, companyId, generation])}
      modelCatalogEnabled={isReady}
    >
      {children}
    </ChatProviders>
  );
}
