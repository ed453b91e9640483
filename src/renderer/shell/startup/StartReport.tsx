import { useEffect } from "react";
import type { StartState } from "#shared/update/updateRecords.ts";
import { hasBridge } from "../hasBridge.ts";
import { useShellSlots } from "../slots/shellSlots.ts";
import { useAppState } from "../state/useAppStateStore.ts";
import { useWorkbenchStatus, type WorkbenchStatus } from "../state/workbenchStatus.ts";

const UP_TO_OTHERS: WorkbenchStatus["kind"][] = ["auth", "signing-in", "offline", "blocked"];

/**
 * Tells the main process how far this page is, by which an update is judged. It stands beside the screen that it speaks
 * of: one that can't be drawn takes it along.
 */
export function StartReport(): null {
  const { kind } = useWorkbenchStatus();
  const hasWorkbench = useShellSlots((slots) => slots.Workbench !== undefined);
  const isContextReady = useAppState(({ contextReady }) => contextReady);
  const mayBeServed = kind === "ready" && hasWorkbench && isContextReady;
  const isUpToOthers = UP_TO_OTHERS.includes(kind);

  useEffect(() => {
    if (!hasBridge()) return;
    const tell = (state: StartState) => window.updateAPI.tellStartState(state);
    tell(isUpToOthers ? "waiting" : "starting");
    if (!mayBeServed) return;
    let isOver = false;
    const request = { resource: "session", action: "list", params: { pageSize: 1 } } as const;
    window.agentAPI.control(request).then(
      ({ ok }) => ok && !isOver && tell("served"),
      // The agent has its own ways to say so.
      () => {},
    );
    return () => {
      isOver = true;
    };
  }, [isUpToOthers, mayBeServed]);
  return null;
}
