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
