import { join } from "node:path";
import { isAcceptedAddress, type Variables } from "@korvane/settings";
import type { ErrorReportClient } from "#shared/failures/ErrorReportClient.ts";
import { initUtilityErrorReporting } from "../main/telemetry/failures/initUtilityErrorReporting.ts";

/** Each helper's reports wait in a folder of its own, since two processes would send them twice. */
const QUEUES = { agent: "error-reports", langgraph: "langgraph-error-reports" };

/** The error reports of a helper that serves the agent, as its environment asks for them. */
export function startHelperReporting(env: Variables, process: keyof typeof QUEUES): ErrorReportClient | null {
  const { KORVANE_HOME: home, KORVANE_ERROR_REPORT_DSN: dsn = "" } = env;
  if (!home || !isAcceptedAddress(dsn)) return null;
  const enabled = env.KORVANE_ERROR_REPORTING_ENABLED === "1";
  // No backup carries the "dev" folder.
  return initUtilityErrorReporting({ enabled, dsn, process, queueDir: join(home, "dev", QUEUES[process]) });
}
