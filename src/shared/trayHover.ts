/** The tray's hover window has a bridge and channels of its own. */
export const TrayHoverChannels = {
  ready: "tray-hover:ready",
  update: "tray-hover:update",
  open: "tray-hover:open",
  close: "tray-hover:close",
} as const;

export interface TrayHoverUpdate {
  messages: string[];
  emptyLabel: string;
  /** Changes with each new list, so that a click on an older one opens nothing. */
  revision: number;
}

/** The main process sizes the window by these, so the page must keep to them. In pixels. */
export const TRAY_HOVER_ROW_HEIGHT = 42.55;
/** Margin 5, border 1 and padding 7, above and below. */
export const TRAY_HOVER_FRAME_HEIGHT = 26;
