/*
 * Application events about lost processes and hanging pages are turned into log lines and failure
 * reports. Every such event is logged, while a report also depends on whether the application is
 * quitting, why the process ended and whether the page's hang was reported before.
 */
import type { App } from "@korvane/shell";
import type { FailureReporter } from "#shared/failures/FailureReporter.ts";
import type { MainLog } from "../log/MainLog.ts";

export interface ProcessLossOptions {
  report: FailureReporter["report"];
  quitting: () => boolean;
  now: () => number;
}

/** Their own hosts report these, and know more about them. */
const SUPERVISED_SERVICES = new Set(["korvane-agent", "korvane-health-watchdog"]);

/** Reports processes that die and pages that hang, unless the application is quitting. */
export class ProcessLossMonitor {
  private readonly startedAt: number;
  /**
   * Pages whose current hang has been reported, by window id.
   */
  private readonly hungPages = new Set<number>();

  constructor(private readonly options: ProcessLossOptions) {
    this.startedAt = options.now();
  }

  /** For as long as the application lives. */
  watch(app: Pick<App, "on">, log: Pick<MainLog, "error" | "warn" | "info">): void {
    app.on("page-gone", (window, loss) => {
      // Logged before the checks in gone, so a loss during quitting still leaves a line.
      log.error("[main][render-process-gone]", loss);
      this.gone("renderer", { ...loss, webContentsId: window.id });
    });
    app.on("child-gone", (loss) => {
      // Errors are uploaded, and the agent ends in order at every quit.
      log[loss.reason === "clean-exit" ? "info" : "error"]("[main][child-process-gone]", loss);
      // A loss without a service name is looked up as "", which isn't in the set, so it gets
      // reported.
      if (!SUPERVISED_SERVICES.has(loss.serviceName ?? "")) this.gone(loss.type, { ...loss });
    });
    app.on("window-created", (window) => {
      window.on("unresponsive", () => {
        log.warn("[main][webContents][unresponsive]", { url: window.url() });
        this.unresponsive(window.id);
      });
      window.on("responsive", () => this.responsive(window.id));
      // A closed window gives no "responsive" event to end its hang, so its id is taken out here.
      window.on("closed", () => this.responsive(window.id));
    });
  }

  gone(component: string, details: { reason: string; [detail: string]: unknown }): void {
    const { report, quitting, now } = this.options;
    // Quitting is asked at each event, since the answer changes while the monitor lives.
    if (quitting() || details.reason === "clean-exit") return;
    report(new Error(`${component} process lost: ${details.reason}`), {
      component,
      operation: "lifecycle",
      stage: "process_exit",
      code: "PROCESS_LOST",
      kind: "process_loss",
      context: { ...details, observedBy: "main", appUptimeMs: now() - this.startedAt },
    });
  }

  unresponsive(webContentsId: number): void {
    // One hang gives one report, however often the event repeats. After "responsive" the id is
    // gone, and a new hang counts again.
    if (this.options.quitting() || this.hungPages.has(webContentsId)) return;
    this.hungPages.add(webContentsId);
    this.options.report(new Error("Renderer became unresponsive"), {
      component: "renderer",
      operation: "lifecycle",
      stage: "unresponsive",
      code: "RENDERER_UNRESPONSIVE",
      kind: "state_failure",
      context: { webContentsId },
    });
  }

  responsive(webContentsId: number): void {
    this.hungPages.delete(webContentsId);
  }
}
