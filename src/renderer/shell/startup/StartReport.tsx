import { useEffect } from "react";
import type { StartState } from "#shared/update/updateRecords.ts";
import { hasBridge } from "../hasBridge.ts";
import { useShellSlots } from "../slots/shellSlots.ts";
import { useAppState } from "../state/useAppStateStore.ts";
import { useWorkbenchStatus, type WorkbenchStatus } from "../state/workbenchStatus.ts";

/** A new version's time runs, whereas nothing waits for a proven one, and each failure is reported. */
const ASK_AGAIN_MS = { onTrial: 2_000, proven: 60_000 };
const UP_TO_OTHERS: WorkbenchStatus["kind"][] = ["auth", "signing-in", "offline", "blocked"];

/**
 * Tells the main process how far this page is, by which an update is judged. It stands beside the screen that it speaks
 * of: one that can't be drawn takes it along.
 */
export function StartReport(): null {
  const status = useWorkbenchStatus();
  const { kind } = status;
  const hasWorkbench = useShellSlots((slots) => slots.Workbench !== undefined);
  const isContextReady = useAppState(({ contextReady }) => contextReady);
  const mayBeServed = kind === "ready" && hasWorkbench && isContextReady;
  // An answer that this version can't read speaks against the version. A service that fails doesn't.
  const isUnreadable = status.kind === "blocked" && status.reason === "access-invalid-response";
  const isUpToOthers = UP_TO_OTHERS.includes(kind) && !isUnreadable;

  useEffect(() => {
    if (!hasBridge()) return;
    const tell = (state: StartState) => window.updateAPI.tellStartState(state);
    tell(isUpToOthers ? "waiting" : "starting");
    if (!mayBeServed) return;
    const request = { resource: "session", action: "list", params: { pageSize: 1 } } as const;
    let timer: number | undefined;
    let isOver = false;
    const ask = async () => {
      // The agent has its own ways to tell of a refusal.
      const isServed = await window.agentAPI.control(request).then(
        ({ ok }) => ok,
        () => false,
      );
      if (isOver) return;
      if (isServed) return tell("served");
      const isOnTrial = await window.updateAPI.isOnTrial();
      if (!isOver) timer = window.setTimeout(ask, isOnTrial ? ASK_AGAIN_MS.onTrial : ASK_AGAIN_MS.proven);
    };
    void ask();
    return () => {
      isOver = true;
      window.clearTimeout(timer);
    };
  }, [isUpToOthers, mayBeServed]);
  return null;
}
