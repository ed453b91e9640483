import { useState } from "react";
import { cn } from "../../ui-kit/cn.ts";
import { coverWindow } from "../../ui-kit/feedback/covers.ts";
import { useDelayedFlag } from "../../ui-kit/feedback/useDelayedFlag.ts";
import type { AppState } from "../state/AppState.ts";
import { useAppState } from "../state/useAppStateStore.ts";
import { StartingScreen } from "./StartingScreen.tsx";

const FADE_MS = 200;

export function isAwaitingFirstContext({ session, access, agentEverReady, contextReady }: AppState): boolean {
  return session.authenticated && access.status === "ready" && !agentEverReady && !contextReady;
}

/**
 * Hides the workbench until the agent is ready for the first time. It carries on the starting screen's picture,
 * so it comes without a fade, through which the workbench would flash.
 */
export function ColdStartMask() {
  const active = useAppState((appState) => isAwaitingFirstContext(appState) && !appState.coldStartMaskDismissed);
  const [wasActive, setWasActive] = useState(active);
  if (active && !wasActive) setWasActive(true);
  const isLeaving = wasActive && !active;
  const isFading = useDelayedFlag(isLeaving, FADE_MS);
  const isGone = useDelayedFlag(isLeaving, 2 * FADE_MS);
  if (!wasActive || isGone) return null;

  return (
    <div
      ref={isFading ? undefined : coverWindow}
      data-cover
      data-slot="cold-start-mask"
      className={cn(
        "fixed inset-0 z-mask",
        isFading && "pointer-events-none opacity-0 transition-opacity duration-200",
      )}
    >
      <StartingScreen spinning={active} />
    </div>
  );
}
