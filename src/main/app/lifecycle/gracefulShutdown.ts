import { closeDatabase, type Database } from "@korvane/db";
import type { FailureReporter } from "#shared/failures/FailureReporter.ts";
import type { Logger } from "#shared/logging/Logger.ts";

export const SHUTDOWN_DEADLINE_MS = 10_000;

export type ShutdownStage =
  | "shutdown-started"
  | "ipc-dispose"
  | "auth-dispose"
  | "browser-shutdown"
  | "agent-shutdown"
  | "database-close"
  | "cleanup-complete"
  | "error-report-flush"
  | "shutdown-complete";

/** What is to be closed. Start-up may never have reached the last two; their stages are announced all the same. */
export interface ShutdownServices {
  ipcRegistry: { dispose(): void };
  browsers: { closeAllBrowserRuntimes(): Promise<void> };
  agent: { shutdown(): Promise<unknown> };
  authRuntime: { dispose(): unknown } | undefined;
  sqlite: Database | undefined;
}

export interface ShutdownObservers {
  onStage(stage: ShutdownStage): void;
  log: Logger;
  reporter: FailureReporter;
  flushReports(): Promise<unknown>;
}

/** Closes the services in order. Stages that still run at the deadline aren't stopped: the process ends under them. */
export async function gracefulShutdown(services: ShutdownServices, observers: ShutdownObservers): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const deadline = new Promise<"late">((resolve) => {
    timer = setTimeout(resolve, SHUTDOWN_DEADLINE_MS, "late");
  });
  let overdue = false;
  // A stage that is reached after the deadline must not take the watchdogs back to before the end.
  const onStage = (stage: ShutdownStage) => overdue || observers.onStage(stage);
  try {
    announce("shutdown-started", observers);
    overdue = (await Promise.race([runShutdownStages(services, { ...observers, onStage }), deadline])) === "late";
    if (overdue) reportTimeout(observers);
  } finally {
    clearTimeout(timer);
    announce("error-report-flush", observers);
    await observers.flushReports();
    announce("shutdown-complete", observers);
  }
}

export async function runShutdownStages(services: ShutdownServices, observers: ShutdownObservers): Promise<void> {
  const { ipcRegistry, authRuntime, browsers, agent, sqlite } = services;
  const step = async (stage: ShutdownStage, part: string, action: string, close: () => unknown) => {
    announce(stage, observers);
    try {
      await close();
    } catch (error) {
      observers.log.error(`[main] ${action} failed:`, error);
      observers.reporter.report(error, { ...SHUTDOWN, stage: part, code: "SHUTDOWN_CLEANUP_FAILED" });
    }
  };
  await step("ipc-dispose", "ipc", "ipcRegistry dispose", () => ipcRegistry.dispose());
  await step("auth-dispose", "auth", "authRuntime dispose", () => authRuntime?.dispose());
  await step("browser-shutdown", "browser", "browser-mode shutdown", () => browsers.closeAllBrowserRuntimes());
  await step("agent-shutdown", "agent", "agent shutdown", () => agent.shutdown());
  await step("database-close", "database", "closeDatabase", () => sqlite && closeDatabase(sqlite));
  announce("cleanup-complete", observers);
}

const SHUTDOWN = { component: "desktop", operation: "shutdown" };

function announce(stage: ShutdownStage, { onStage }: ShutdownObservers): void {
  try {
    onStage(stage);
  } catch {
    // Whoever watches the shutdown must not be able to stop it.
  }
}

function reportTimeout({ log, reporter }: ShutdownObservers): void {
  log.warn(`[main] graceful shutdown timed out after ${SHUTDOWN_DEADLINE_MS}ms`);
  reporter.report(new Error("Graceful shutdown exceeded its deadline"), {
    ...SHUTDOWN,
    stage: "deadline",
    code: "SHUTDOWN_TIMEOUT",
    kind: "state_failure",
  });
}
