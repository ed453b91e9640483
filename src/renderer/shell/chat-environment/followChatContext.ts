import { type AppContext, isSameContext } from "@korvane/protocol";
import type { AgentContextSnapshot } from "../operations/contextLease.ts";
import { queryClient } from "../operations/queryClient.ts";
import { shellSlots } from "../slots/shellSlots.ts";
import { useChatEnvironmentStore } from "./useChatEnvironmentStore.ts";

/** Publishes the agent context's generation, and sees to it that no chat of one company shows in the next. */
export function followChatContext(): () => void {
  let readyContext: AppContext | null = null;
  let hasHeard = false;

  function apply({ ready, agentContext, contextLifecycleGeneration: generation }: AgentContextSnapshot): void {
    const known = useChatEnvironmentStore.getState().generation;
    if (known !== null && generation < known) return;
    const mustReset = readyContext ? !isSameContext(readyContext, agentContext) : ready && hasLeftovers();
    if (mustReset) resetChats();
    readyContext = ready ? agentContext : null;
    if (generation !== known) useChatEnvironmentStore.setState({ generation, toolPresentation: null });
  }

  window.agentAPI.getContextState().then(
    (state) => state.contextReady && !hasHeard && apply({ ...state, ready: true }),
    // The agent host may not be up yet. Its events will tell the same.
    () => {},
  );
  return window.agentAPI.onContextReady((context) => {
    hasHeard = true;
    apply(context);
  });
}

function hasLeftovers(): boolean {
  const panel = shellSlots().useAssistantPanelStore?.getState();
  return Boolean(panel?.selectedSessionId || panel?.resolvedNewSessionId || panel?.pendingInput);
}

function resetChats(): void {
  const { useAssistantPanelStore, chatQueryKeys } = shellSlots();
  useAssistantPanelStore?.getState().resetForNewContext();
  // Removing a query also cancels its request.
  if (chatQueryKeys) queryClient.removeQueries({ queryKey: chatQueryKeys.all });
}
