import { hasBridge } from "./hasBridge.ts";

/** Opens a web address in the system's browser. */
export async function openExternalLink(url: string): Promise<void> {
  if (hasBridge()) await window.desktopAPI.shell.openExternal(url);
  else window.open(url, "_blank", "noopener,noreferrer");
}
