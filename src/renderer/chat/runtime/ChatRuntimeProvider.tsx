import type { PlanReviewChoice } from "@korvane/protocol";
import { useQueryClient } from "@tanstack/react-query";
import {
  createContext,
  type Dispatch,
  type ReactNode,
  type SetStateAction,
  use,
  useEffect,
  useMemo,
  useState,
} from "react";
import { useAgentPauses } from "../../files/useAgentPauses.ts";
import { useChatTransport } from "./ChatProvider.tsx";
import { applyRoutedEventToQueryCache } from "./queries/applyRoutedEventToQueryCache.ts";
import { invalidateSnapshot } from "./queries/useChatSnapshot.ts";
import { ChatRuntimeRegistry } from "./registry/ChatRuntimeRegistry.ts";
import { type ComposerModeMap, useComposerModeMap } from "./useComposerModeMap.ts";

export interface PlanReviewSurfaceState {
  sessionId: string | null;
  /** "<sessionId>:<interactionId>" of the review whose card is hidden while its decision is on its way. */
  hiddenReviewKey: string | null;
  hiddenReviewAction: PlanReviewChoice["action"] | null;
  suppressedRecommendationSourceMessageId: string | null;
}

export const initialPlanReviewSurfaceState: PlanReviewSurfaceState = {
  sessionId: null,
  hiddenReviewKey: null,
  hiddenReviewAction: null,
  suppressedRecommendationSourceMessageId: null,
};

type PlanReviewSurface = readonly [PlanReviewSurfaceState, Dispatch<SetStateAction<PlanReviewSurfaceState>>];

const RegistryContext = createContext<ChatRuntimeRegistry | null>(null);
const ComposersContext = createContext<
  { composerModes: ComposerModeMap; planReviewSurface: PlanReviewSurface } | undefined
>(undefined);

let mountedRegistry: ChatRuntimeRegistry | null = null;

/**
 * The runtimes, and what else outlives a conversation. All of it lives as long as this is mounted, which the shell
 * makes one agent context. Keeps the query cache in step with the runs.
 */
export function ChatRuntimeProvider({ children }: { children: ReactNode }) {
  const registry = useListeningRegistry();
  const composerModes = useComposerModeMap();
  const [surface, setSurface] = useState(initialPlanReviewSurfaceState);
  const composers = useMemo(
    () => ({ composerModes, planReviewSurface: [surface, setSurface] as const }),
    [composerModes, surface],
  );
  return (
    <RegistryContext value={registry}>
      <ComposersContext value={composers}>{children}</ComposersContext>
    </RegistryContext>
  );
}

function useListeningRegistry(): ChatRuntimeRegistry {
  const transport = useChatTransport();
  const queryClient = useQueryClient();
  // React throws a first render away when a child suspends, so the registry listens only once this has mounted.
  // biome-ignore lint/correctness/useExhaustiveDependencies: another transport has other sessions
  const registry = useMemo(() => new ChatRuntimeRegistry(null), [transport]);
  useEffect(() => {
    mountedRegistry = registry;
    const stops = [
      registry.listenTo(transport),
      registry.onRoutedEvent((envelope) => applyRoutedEventToQueryCache(queryClient, envelope)),
      registry.onRoutedEvent(({ event }) => {
        if (!["WAITING_REQUESTED", "TURN_FINALIZED"].includes(event.type)) return;
        useAgentPauses.setState(({ count }) => ({ count: count + 1 }));
      }),
      transport.onChatResync(({ sessionId }) => void invalidateSnapshot(queryClient, sessionId)),
    ];
    return () => {
      if (mountedRegistry === registry) mountedRegistry = null;
      for (const stop of stops) stop();
    };
  }, [registry, transport, queryClient]);
  return registry;
}

export function useChatRuntimeRegistry(): ChatRuntimeRegistry {
  const registry = use(RegistryContext);
  if (!registry) throw new Error("useChatRuntimeRegistry must be used within <ChatRuntimeProvider>");
  return registry;
}

export const useComposerModes = () => useComposers("useComposerModes").composerModes;
export const usePlanReviewSurfaceState = () => useComposers("usePlanReviewSurfaceState").planReviewSurface;

function useComposers(hookName: string) {
  const composers = use(ComposersContext);
  if (!composers) throw new Error(`${hookName} must be used within <ChatRuntimeProvider>`);
  return composers;
}

/** For code outside the provider's tree. False when there was nothing to stop, or nothing to stop it with. */
export function stopChatRun(run: { sessionId?: string; requestId?: string }): boolean {
  return mountedRegistry?.stopRun(run) ?? false;
}
