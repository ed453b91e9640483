import { serviceVariablesIn } from "@korvane/settings";
import type { Shell } from "@korvane/shell";
import type { FailureReporter } from "#shared/failures/FailureReporter.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import { inheritedEnvironment, readRecoveryDepth } from "../../../companion/watchdogLaunch.ts";
import { FINAL_EXIT_STAGE } from "../../../companion/watchdogMessages.ts";
import type { ShutdownStage } from "../lifecycle/gracefulShutdown.ts";
import { DetachedMainWatchdog } from "./DetachedMainWatchdog.ts";
import { HealthWatchdogHost } from "./HealthWatchdogHost.ts";
import { ThreadpoolProbe } from "./ThreadpoolProbe.ts";
import type { HeartbeatSource } from "./WatcherHost.ts";

const HEARTBEAT_INTERVAL_MS = 250;

type WatchdogStage = "application-bootstrap" | "ready" | "quit-requested" | ShutdownStage | typeof FINAL_EXIT_STAGE;

export interface WatchdogsOptions {
  shell: Pick<Shell, "app" | "processes" | "power" | "windows">;
  env: NodeJS.ProcessEnv;
  observerEntryPath: string;
  diagnosticsPath: string;
  isQuitting(): boolean;
  isUpdateQuit(): boolean;
  /** The agent's processes and the store browsers. The windows' own are added here. */
  getChildProcesses: HeartbeatSource["getChildProcesses"];
  log: Logger;
  reporter: FailureReporter;
}

/** The two processes that watch the main process, and what they are told about where it stands. */
export class Watchdogs {
  readonly threadpoolProbe: ThreadpoolProbe;
  private readonly detached: DetachedMainWatchdog;
  private readonly observer: HealthWatchdogHost;
  private stage: WatchdogStage = "application-bootstrap";

  constructor(private readonly options: WatchdogsOptions) {
    const { shell, env, diagnosticsPath, isQuitting, isUpdateQuit, log } = options;
    this.threadpoolProbe = new ThreadpoolProbe(log);
    const source: HeartbeatSource = {
      getPhase: () => (isQuitting() ? "shutdown" : "running"),
      getStage: () => this.stage,
      getThreadpoolProbeSnapshot: () => this.threadpoolProbe.getSnapshot(),
      getChildProcesses: () => [
        ...options.getChildProcesses(),
        ...shell.windows.all().map((window) => ({ pid: window.processId(), role: "renderer" })),
      ],
    };
    this.detached = new DetachedMainWatchdog({
      executable: shell.app.path("exe"),
      inheritedEnv: { ...inheritedEnvironment(env, shell.app.desktopEnv()), ...serviceVariablesIn(env) },
      appPath: shell.app.path("app"),
      diagnosticsPath,
      recoveryDepth: readRecoveryDepth(env),
      source,
      getShutdownReason() {
        if (!isQuitting()) return null;
        return isUpdateQuit() ? "update" : "user";
      },
      onUnavailable: (context) => this.reportUnavailable(context),
      log,
    });
    this.observer = new HealthWatchdogHost({
      processes: shell.processes,
      entryPath: options.observerEntryPath,
      diagnosticsPath,
      source,
      shouldRun: () => !isQuitting(),
      onObserverEvent: (event) => {
        if (event.type === "main-responsive") this.detached.notifyMainResponsive(event.sequence);
      },
      log,
    });
  }

  /** Both run until this process has ended, and then end by themselves. */
  start(): void {
    if (this.options.isQuitting()) return;
    for (const host of [this.detached, this.observer]) {
      host.start();
      this.options.shell.power.on("suspend", () => host.notifySystemSuspended());
      this.options.shell.power.on("resume", () => host.notifySystemResumed());
    }
    // One timer for both: on an idle machine, waking up costs more than what is then sent.
    setInterval(() => this.publishHeartbeats(), HEARTBEAT_INTERVAL_MS).unref();
  }

  /** Travels with the next regular heartbeat. A quit that began during start-up keeps its own stage. */
  markReady(): void {
    if (this.stage === "application-bootstrap") this.stage = "ready";
  }

  announce(stage: "quit-requested" | ShutdownStage): void {
    this.stage = stage;
    this.publishHeartbeats();
  }

  /** Await this before ending the process on purpose; without it the exit is journaled as unexpected. */
  async announceOrderedExit(): Promise<void> {
    this.stage = FINAL_EXIT_STAGE;
    void this.observer.publishHeartbeat();
    await this.detached.publishLastHeartbeat();
  }

  private publishHeartbeats(): void {
    void this.detached.publishHeartbeat();
    void this.observer.publishHeartbeat();
  }

  private reportUnavailable(context: { consecutiveFailures: number }): void {
    this.options.reporter.report(new Error("Detached watchdog repeatedly failed to start"), {
      component: "desktop",
      operation: "health-watchdog",
      stage: "startup",
      code: "DETACHED_WATCHDOG_UNAVAILABLE",
      kind: "state_failure",
      context,
    });
  }
}
