import type { LogBrowserMode } from "../../../../telemetry/log/BrowserConsoleLog.ts";
import type { BrowserManagement } from "../../../network/management/createBrowserManagement.ts";
import type { NativeCdpBrowser } from "../../devtools/NativeCdpBrowser.ts";
import type { OpenStore } from "../../stores/OpenStore.ts";

export type PasskeyBrowser = Pick<NativeCdpBrowser, "listPages" | "attachManagedVirtualAuthenticator">;
export type PasskeyStore = Pick<OpenStore, "storeId" | "session" | "info" | "underItsCompany">;

export interface PasskeyParts {
  getBrowser(storeKey: string): Promise<PasskeyBrowser | null | undefined>;
  /** Only while its logins may be handed out. */
  getStore(storeKey: string): PasskeyStore | undefined;
  loadManagement(): Promise<Pick<BrowserManagement, "createManagedPasskey" | "syncPasskeyValiditySnapshot">>;
  logBrowserMode: LogBrowserMode;
}
