/*
 * Turns dragging the divider into a width for the workspace and one for the assistant. Pressing
 * the main button captures the pointer and starts the drag; before that, moves are ignored. Each
 * move measures the container afresh and hands both widths to the layout store, which debounces
 * the saving.
 */
import { clamp } from "es-toolkit";
import { type PointerEvent, type RefObject, useEffect, useState } from "react";
import { useWorkbenchLayoutBoundStore } from "./useWorkbenchLayoutBoundStore.ts";
import { workbenchLayoutMetrics as metrics } from "./workbenchLayoutMetrics.ts";

export interface ResizeSurroundings {
  containerRef: RefObject<HTMLElement | null>;
  /** With the secondary navigation. */
  navigationWidth: number;
  assistantHistoryWidth: number;
}

const RESIZING_CLASS = "workbench-resizing";

/** The divider's pointer handlers. The browser ends the capture, and with it the drag, when the button is let go. */
export function useWorkspaceAssistantResize({
  containerRef,
  navigationWidth,
  assistantHistoryWidth,
}: ResizeSurroundings) {
  const [isResizing, setResizing] = useState(false);
  useEffect(() => {
    if (!isResizing) return;
    document.body.classList.add(RESIZING_CLASS);
    // Runs when the drag ends and also when the component unmounts in the middle of one, so the
    // class can't stay on the body.
    return () => document.body.classList.remove(RESIZING_CLASS);
  }, [isResizing]);

  return {
    onPointerDown(event: PointerEvent) {
      if (event.button !== 0) return;
      event.preventDefault();
      event.currentTarget.setPointerCapture(event.pointerId);
      setResizing(true);
    },
    onPointerMove({ clientX }: PointerEvent) {
      if (!isResizing || !containerRef.current) return;
      const { left, width } = containerRef.current.getBoundingClientRect();
      const shared = width - navigationWidth - assistantHistoryWidth - metrics.workspaceAssistantDividerWidth;
      // In a 1400 px container with 224 px of navigation and 240 px of history, 935 px are shared,
      // and 935 - 380 = 555 is below the workspace's minimum. The bound is then lifted to 680, and
      // the assistant gets the remaining 255.
      const widest = Math.max(metrics.workspaceMinWidth, shared - metrics.assistantMinWidth);
      const workspaceWidth = clamp(clientX - left - navigationWidth, metrics.workspaceMinWidth, widest);
      const assistantWidth = Math.max(shared - workspaceWidth, 0);
      useWorkbenchLayoutBoundStore.getState().resizeWorkspaceAssistant({ workspaceWidth, assistantWidth });
    },
    onLostPointerCapture: () => setResizing(false),
  };
}
