import { errorMessage } from "#shared/errorMessage.ts";
import { summarizeError } from "#shared/logging/summarizeError.ts";
import { isCdpTargetGoneError } from "../../devtools/connection/CdpError.ts";
import type { RuntimeLog } from "../RuntimeLog.ts";
import type { PageHosts } from "../startUrls.ts";

/** What every hook on a browser's pages knows. */
export interface HookSurroundings {
  runtimeKey: string;
  hosts: PageHosts;
  /** Our own requests about this browser carry the key that it has. */
  browserServerKey: string;
  log: RuntimeLog;
}

/** Pages and connections come and go under a hook's hands, which is nothing to report. */
export function logHookFailure({ runtimeKey, log }: HookSurroundings, what: string, pageId: string, error: unknown) {
  if (isCdpTargetGoneError(error)) return;
  const details = { runtimeKey, pageId, error: errorMessage(error), ...summarizeError(error) };
  log("warn", `[native-cdp] failed to ${what}`, details);
}
