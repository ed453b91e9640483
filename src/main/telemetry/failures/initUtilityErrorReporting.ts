import { randomUUID } from "node:crypto";
import { homedir } from "node:os";
import { type ErrorReportClient, startErrorReportClient } from "#shared/failures/ErrorReportClient.ts";
import { RELEASE_CHANNEL, RELEASE_NAME } from "#shared/release.ts";
import { createFolderReportStore } from "./createFolderReportStore.ts";

export interface UtilityErrorReportingOptions {
  enabled: boolean;
  dsn: string;
  /** Where this process's reports wait while the service is away; no other process may use it. */
  queueDir: string;
  process: string;
}

/** The error-report client of a helper process, such as the agent; null while reporting is off. */
export function initUtilityErrorReporting(options: UtilityErrorReportingOptions): ErrorReportClient | null {
  const { enabled, dsn, queueDir, process } = options;
  if (!enabled) return null;
  return startErrorReportClient({
    dsn,
    release: RELEASE_NAME,
    environment: RELEASE_CHANNEL,
    platform: "node",
    tags: { process, component: "agent-core", session_id: randomUUID() },
    homeDir: homedir(),
    store: createFolderReportStore(queueDir),
  });
}
