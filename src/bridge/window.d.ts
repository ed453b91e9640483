import type { PageApis } from "./startBridge.ts";
import type { TrayHoverApi } from "./trayHover.entry.ts";

// Pages never import the bridge; this is how they know what it gives them.
declare global {
  interface Window extends PageApis {
    /** The only object in the tray's hover window, and only there. */
    trayHover: TrayHoverApi;
  }
}
