import type { AppContext } from "@korvane/protocol";
import type { ServiceSettings } from "@korvane/settings";
import type { Shell } from "@korvane/shell";
import type { LogBrowserMode } from "../../../telemetry/log/BrowserConsoleLog.ts";
import type { BrowserManagement } from "../management/createBrowserManagement.ts";

export interface BrowserServerParts {
  shell: Pick<Shell, "platform" | "app" | "windows" | "dialogs" | "desktop" | "macOnly">;
  settings: Pick<ServiceSettings, "shellWeb" | "business">;
  getAppContext(): AppContext | null;
  getFreshAccessToken(): Promise<string | null>;
  loadManagement(): Promise<Pick<BrowserManagement, "requestJson" | "fetchTotpCode">>;
  logBrowserMode: LogBrowserMode;
  now(): number;
  preferredPort?: number;
  pagesRequestTimeoutMs?: number;
}
