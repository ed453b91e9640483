import { cn } from "../cn.ts";
import { type FrameState, inputFrame } from "../controls/inputFrame.ts";
import { POPUP_CARD } from "../overlays/popupCard.ts";

export const pickerFrame = (state: FrameState) => cn(inputFrame(state), "relative flex min-h-9 w-full");
export const PICKER_TRIGGER = "flex min-w-0 flex-1 select-none items-center gap-2 px-3 outline-none";
export const PICKER_POSITIONER = "z-popover data-anchor-hidden:invisible";
export const PICKER_POPUP = cn(POPUP_CARD, "text-sm data-closed:hidden");

/** At the frame's start edge; where there is no room it flips to the opposite side, never to the other axis. */
export const PICKER_PLACEMENT = {
  align: "start",
  positionMethod: "fixed",
  collisionAvoidance: { side: "flip", align: "shift", fallbackAxisSide: "none" },
} as const;

/** To the primitives, a press on the clear button or on a tag's cross is one outside. It must not close the popup. */
export function isBesideTrigger(frame: Element | null, { reason, event }: { reason: string; event: Event }): boolean {
  if (reason !== "outside-press" && reason !== "focus-out") return false;
  const target = event instanceof FocusEvent ? event.relatedTarget : event.target;
  return target instanceof Element && target.closest("button") !== null && frame?.contains(target) === true;
}
