import { type AppContext, isSameContext } from "@korvane/protocol";
import type { AgentContextSnapshot } from "../operations/contextLease.ts";
import { queryClient } from "../operations/queryClient.ts";
import { shellSlots } from "../slots/shellSlots.ts";
import { onDidChangeAppState } from "../state/useAppStateStore.ts";
import { stopAll } from "../stopAll.ts";
import { useChatEnvironmentStore } from "./useChatEnvironmentStore.ts";

/** Publishes which agent context there is, and sees to it that no chat of one company shows in the next. */
export function followChatContext(): () => void {
  let readyContext: AppContext | null = null;
  let hasHeard = false;

  function apply({ ready, agentContext, contextLifecycleGeneration: generation }: AgentContextSnapshot): void {
    const known = useChatEnvironmentStore.getState().generation;
    if (known !== null && generation < known) return;
    if (readyContext ? !isSameContext(readyContext, agentContext) : ready && hasLeftovers()) {
      resetChats();
      // What shows these chats mustn't stay, even if it has only waited for the agent until now.
      if (ready) countArrival();
    }
    readyContext = ready ? agentContext : null;
    if (generation !== known) useChatEnvironmentStore.setState({ generation, toolPresentation: null });
  }

  window.agentAPI.getContextState().then(
    (state) => state.contextReady && !hasHeard && apply({ ...state, ready: true }),
    // The agent host may not be up yet. Its events will tell the same.
    () => {},
  );
  return stopAll(
    window.agentAPI.onContextReady((context) => {
      hasHeard = true;
      apply(context);
    }),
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
