import type { AppContext } from "@korvane/protocol";
import type { Logger } from "#shared/logging/Logger.ts";
import type { BroadcastToWindows } from "../app/pageEvents.ts";
import type { CompanySwitchDiagnostics } from "../telemetry/failures/CompanySwitchDiagnostics.ts";
import type { MainFailureReporter } from "../telemetry/failures/MainFailureReporter.ts";

/** What every piece of the agent host may use of the main process. */
export interface HostSurroundings {
  /** The account and company that the session has committed. */
  getReadyContext(): AppContext | null;
  broadcast: BroadcastToWindows;
  log: Logger;
  reporter: Pick<MainFailureReporter, "report" | "stage" | "captureError">;
  companySwitchDiagnostics: Pick<CompanySwitchDiagnostics, "current" | "record">;
  now(): number;
}
