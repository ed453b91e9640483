import { Fragment, type ReactNode, useState } from "react";
import { useShellSlots } from "../slots/shellSlots.ts";
import { LastingStateProvider } from "../state/lastingState.tsx";
import { useReadyScope } from "../state/sessionScope.ts";
import { useAppState } from "../state/useAppStateStore.ts";
import { localFiles } from "./localFiles.ts";
import { useChatEnvironmentStore } from "./useChatEnvironmentStore.ts";

/** Gives the chat its surroundings. Whenever the agent comes back, the chat runtime and all inside it are mounted anew. */
export function ChatEnvironmentProvider({ children }: { children: ReactNode }) {
  const ChatProviders = useShellSlots((slots) => slots.ChatProviders);
  const { generation, arrivals, toolPresentation } = useChatEnvironmentStore();
  const { accountId, companyId } = useAppState(({ session }) => session);
  const isReady = useReadyScope() !== null;
  // What was mounted before the agent was there has waited for this very arrival.
  const [firstArrival] = useState(isReady ? arrivals : arrivals + 1);
  const key = Math.max(arrivals, firstArrival);
  return (
    <LastingStateProvider scopeKey={JSON.stringify([accountId, companyId])} mounting={key}>
      {ChatProviders ? (
        <ChatProviders
          key={key}
          {...localFiles}
          toolPresentationSnapshot={toolPresentation?.snapshot}
          modelCatalogScope={JSON.stringify([accountId, companyId, generation])}
          modelCatalogEnabled={isReady}
        >
          {children}
        </ChatProviders>
      ) : (
        <Fragment key={key}>{children}</Fragment>
      )}
    </LastingStateProvider>
  );
}
