import { randomUUID } from "node:crypto";
import { join } from "node:path";
import type { ServiceSettings } from "@korvane/settings";
import type { Shell } from "@korvane/shell";
import { APP_VERSION, RELEASE_CHANNEL, RELEASE_NAME } from "#shared/release.ts";
import { resolveUserDataPaths } from "../app/userDataPaths.ts";
import { createDevice } from "./createDevice.ts";
import { CompanySwitchDiagnostics } from "./failures/CompanySwitchDiagnostics.ts";
import { CrashSessionJournal } from "./failures/CrashSessionJournal.ts";
import { createFolderReportStore } from "./failures/createFolderReportStore.ts";
import { EarlyStartupJournal } from "./failures/EarlyStartupJournal.ts";
import { MainFailureReporter } from "./failures/MainFailureReporter.ts";
import { ProcessLossMonitor } from "./failures/ProcessLossMonitor.ts";
import { BrowserConsoleLog } from "./log/BrowserConsoleLog.ts";
import { mainLogPath } from "./log/logFile.ts";
import { MainLog } from "./log/MainLog.ts";
import { LogShipper } from "./shipper/LogShipper.ts";

export interface DiagnosticsOptions {
  shell: Pick<Shell, "app" | "platform">;
  isQuitting: () => boolean;
  now?: () => number;
  fetch?: typeof fetch;
}

export type Diagnostics = ReturnType<typeof createDiagnostics>;

/**
 * The main process's log, reporter and journals, connected. Building them touches no file and cannot fail,
 * so it comes before everything else; what needs the profile or the settings is started later.
 */
export function createDiagnostics(options: DiagnosticsOptions) {
  const { shell, isQuitting, now = Date.now, fetch = (...request) => globalThis.fetch(...request) } = options;
  const { app } = shell;
  // Outside the user-data folder, so that a broken or replaced profile leaves them alone.
  const folder = join(app.path("appData"), "Korvane-diagnostics", RELEASE_CHANNEL);
  const log = new MainLog({
    path: () => mainLogPath(app.path("userData")),
    appVersion: APP_VERSION,
    runtimeVersion: app.versions.shell,
    echo: app.isPackaged ? undefined : console,
    now,
  });
  const reporter = new MainFailureReporter();
  const { report, stage } = reporter;
  const earlyStartupJournal = new EarlyStartupJournal(folder, now);
  const crashSession = new CrashSessionJournal({
    folder,
    channel: RELEASE_CHANNEL,
    release: RELEASE_NAME,
    log,
    reporter,
    now,
  });
  const processLossMonitor = new ProcessLossMonitor({ report, quitting: isQuitting, now });
  const isOnline = () => app.isOnline();
  const browserLog = new BrowserConsoleLog((error) => reporter.captureError(error, { component: "browser-mode" }), now);
  browserLog.mirrorInto(log);
  let shipper: LogShipper | undefined;

  return {
    folder,
    log,
    browserLog,
    reporter,
    crashSession,
    processLossMonitor,
    companySwitchDiagnostics: new CompanySwitchDiagnostics({ report, stage, now, id: randomUUID, isOnline }),
    device: createDevice(shell.platform, log),

    /** Logs and reports lost and hung processes, and takes the pages' console lines into the log. */
    watchProcesses(): void {
      processLossMonitor.watch(app, log);
      app.on("page-gone", () => void shipper?.shipCrashSnapshot());
      app.on("window-created", (window) => {
        window.on("console", ({ level, source, text, stack }) => {
          // While all is closing, requests fail as they should, and where they came from helps nobody.
          const details = stack && !isQuitting() ? { stack } : "";
          log.scope(source === "bridge" ? "preload" : source)[level](text, details);
        });
      });
    },

    /** Keeps an uncaught error for a later launch when this one can't report it. */
    recordEarlyFailure(error: unknown): void {
      if (!reporter.isRunning) earlyStartupJournal.write(error, RELEASE_NAME, RELEASE_CHANNEL);
    },

    /** Once the single-instance lock is held. Tells what earlier launches couldn't; false when reporting stays off. */
    startReporting(dsn: string): boolean {
      crashSession.startSession();
      const isRunning = reporter.initErrorReporting({
        dsn,
        release: RELEASE_NAME,
        environment: RELEASE_CHANNEL,
        tags: { process: "main", component: "desktop", session_id: log.sessionId },
        homeDir: app.path("home"),
        store: createFolderReportStore(join(folder, "reports")),
        fetch,
        now,
      });
      if (isRunning) {
        earlyStartupJournal.replay(reporter);
        crashSession.replayStaleSession();
      }
      return isRunning;
    },

    startLogShipper({ business, clientLogKey }: Pick<ServiceSettings, "business" | "clientLogKey">): void {
      if (!business.configured || !clientLogKey) return;
      shipper = new LogShipper({
        endpoint: `${business.url}/business/api/v1/client-error-logs`,
        apiKey: clientLogKey,
        paths: resolveUserDataPaths(app.path("userData")),
        log,
        homeDir: app.path("home"),
        fetch,
        now,
      });
      shipper.start();
      process.once("exit", () => shipper?.stop());
    },

    async shipCrashSnapshot(): Promise<void> {
      await shipper?.shipCrashSnapshot();
    },
  };
}
