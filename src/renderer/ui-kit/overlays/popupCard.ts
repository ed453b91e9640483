export type Side = "top" | "bottom" | "left" | "right";
export type Align = "start" | "center" | "end";

/** The one card that menus, popovers and pickers share. */
export const POPUP_CARD = "popup-motion surface-sheet rounded-lg text-popover-foreground shadow-md outline-hidden";
