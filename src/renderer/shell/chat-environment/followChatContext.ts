import { type AppContext, isSameContext } from "@korvane/protocol";
import type { AgentContextSnapshot } from "../operations/contextLease.ts";
import { queryClient } from "../operations/queryClient.ts";
import { shellSlots } from "../slots/shellSlots.ts";
import { getSessionScope } from "../state/sessionScope.ts";
import { getAppState, onDidChangeAppState } from "../state/useAppStateStore.ts";
import { stopAll } from "../stopAll.ts";
import { useChatEnvironmentStore } from "./useChatEnvironmentStore.ts";

type ContextListener = (context: AgentContextSnapshot) => void;

/** Publishes which agent context there is, and sees to it that no chat of one company shows in the next. */
export function followChatContext(onContext: (listener: ContextListener) => () => void): () => void {
  // Whose chats there are. An agent that comes back to the same context finds them as they were, in mid-sentence.
  let owner: AppContext | null = null;

  function apply({ ready, agentContext, contextLifecycleGeneration: generation }: AgentContextSnapshot): void {
    if (ready && (owner ? !isSameContext(owner, agentContext) : hasLeftovers())) {
      resetChats();
      // What shows these chats mustn't stay, even if it has only waited for the agent until now.
      if (getAppState().contextReady) countArrival();
    }
    if (ready) owner = agentContext;
    if (generation !== useChatEnvironmentStore.getState().generation)
      useChatEnvironmentStore.setState({ generation, toolPresentation: null });
  }

  function leaveOwner(): void {
    if (!owner || isSameContext(owner, getSessionScope())) return;
    owner = null;
    resetChats();
  }

  return stopAll(
    onContext(apply),
    onDidChangeAppState(({ session }) => session, leaveOwner),
    // Not at each new generation: the agent changes company before the page does, and pages about to close would ask it.
    onDidChangeAppState(
      ({ contextReady }) => contextReady,
      (isReady) => isReady && countArrival(),
    ),
  );
}

function countArrival(): void {
  useChatEnvironmentStore.setState(({ arrivals }) => ({ arrivals: arrivals + 1 }));
}

function hasLeftovers(): boolean {
  const panel = shellSlots().useAssistantPanelStore.getState();
  return Boolean(panel.selectedSessionId || panel.resolvedNewSessionId || panel.pendingInput);
}

function resetChats(): void {
  const { useAssistantPanelStore, chatQueryKeys } = shellSlots();
  useAssistantPanelStore.getState().resetForNewContext();
  // Removing a query also cancels its request.
  queryClient.removeQueries({ queryKey: chatQueryKeys.all });
}
