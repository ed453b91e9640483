/*
 * Runs a helper process beside the agent host, replaces it when the account or company changes,
 * and publishes the address it reports, in memory and as a descriptor file. `start` forks and
 * attaches the listeners; a ready message fills the config and the file, and the exit clears both.
 * `syncContext` and `shutdown` go through `stop`, which asks the process to end and waits for that
 * exit. The context travels in the environment of the fork, so a change needs a new process, while
 * the error report identity is sent as a message to the running one.
 */
import { rmSync } from "node:fs";
import { join } from "node:path";
import type { Readable } from "node:stream";
import { replaceFile, replaceFileSync } from "@korvane/files";
import {
  type AppContext,
  check,
  type ErrorReportIdentityMessage,
  GraphStudioReadyMessage,
  isSameContext,
  type ShutdownMessage,
} from "@korvane/protocol";
import type { Variables } from "@korvane/settings";
import type { HelperProcess, Shell } from "@korvane/shell";
import type { Logger } from "#shared/logging/Logger.ts";
import type { BrowserMode } from "../browser-mode/browserMode.ts";
import { logFailureOf } from "./logFailureOf.ts";
import {
  handleAgentSupervisorRequest,
  type MainSupervisorIpcSurface,
} from "./requests/handleAgentSupervisorRequest.ts";

export interface LangGraphSidecarOptions {
  processes: Shell["processes"];
  entryPath: string;
  /** Without the context, which changes. */
  env: Record<string, string>;
  /**
   * Its `dev` folder receives the descriptor and the model file.
   */
  korvaneHome: string;
  /** Its agent may ask what the real one may. */
  mainSupervisorIpcSurface: MainSupervisorIpcSurface;
  browserMode: Pick<BrowserMode, "attachBrowserBridgeListener">;
  log: Logger;
}

/** What the agent host asks of it. */
export type Sidecar = Pick<LangGraphSidecar, keyof LangGraphSidecar>;

type IdentityUpdate = Omit<ErrorReportIdentityMessage, "type">;
type StudioAddress = Omit<GraphStudioReadyMessage, "type">;

/**
 * How long `stop` waits after the shutdown message before it kills the process.
 */
const TIME_TO_OBEY_MS = 5_000;

/**
 * The flag "1" turns it on in any build. Otherwise the build must be packaged and its channel dev
 * or test: " dev " is trimmed and gives true when packaged, false when not.
 */
export function isSidecarEnabled(env: Variables, isPackaged: boolean): boolean {
  const channel = env.KORVANE_ENV?.trim();
  return env.KORVANE_LANGGRAPH_SIDECAR?.trim() === "1" || (isPackaged && (channel === "dev" || channel === "test"));
}

/** The development sidecar: a second helper, in which an agent of its own can be followed in a graph studio. */
export class LangGraphSidecar {
  /**
   * Set from the fork until the exit event, so also while the process is being asked to end.
   */
  private running: { child: HelperProcess; exited: Promise<void> } | undefined;
  private config: StudioAddress | null = null;
  /**
   * Never goes back to false: after `shutdown` this instance starts nothing more.
   */
  private isShuttingDown = false;
  private context: AppContext | null = null;
  /**
   * Kept even while nothing runs, since each new process is told it at its start.
   */
  private identityUpdate: IdentityUpdate = { generation: 0, identity: null };
  private readonly devFolder: string;
  private readonly descriptorPath: string;

  constructor(private readonly options: LangGraphSidecarOptions) {
    this.devFolder = join(options.korvaneHome, "dev");
    this.descriptorPath = join(this.devFolder, "langgraph-sidecar.json");
  }

  /** Does nothing while it runs. */
  start(): void {
    if (this.running || this.isShuttingDown) return;
    const { processes, entryPath, browserMode, mainSupervisorIpcSurface, log } = this.options;
    const env = this.environment();
    const child = processes.fork(entryPath, { serviceName: "korvane-langgraph", env, output: "pipe" });
    const exited = new Promise<void>((resolve) => {
      // The state is cleared before `resolve`, because `syncContext` calls `start` right after its
      // wait, and `start` would return if `running` were still set. The old descriptor is gone by
      // then too, so it can't delete the successor's.
      child.on("exit", (code) => {
        if (code !== 0) log.warn("[langgraph-sidecar] ended with code", code);
        this.running = undefined;
        this.config = null;
        this.removeDescriptor();
        resolve();
      });
    });
    this.running = { child, exited };
    // Has to follow the assignment above, as it posts through `running`.
    this.sendIdentity();
    logLines(child.stdout, (text) => log.info("[langgraph]", text));
    logLines(child.stderr, (text) => log.warn("[langgraph:stderr]", text));
    child.on("message", (message) => this.receiveReady(message));
    browserMode.attachBrowserBridgeListener(child);
    const line = {
      send: (message: unknown) => child.postMessage(message),
      onMessage(listener: (message: unknown) => void) {
        child.on("message", listener);
        return () => child.off("message", listener);
      },
    };
    handleAgentSupervisorRequest(line, mainSupervisorIpcSurface, log);
  }

  /** Another account or company gets a process of its own. */
  async syncContext(given: AppContext | null): Promise<void> {
    // A blank id counts as no context: account "ann" with company " " becomes null. The trimming
    // is for this test alone; the ids are kept as given.
    const context = given?.accountId.trim() && given.companyId.trim() ? given : null;
    if (context === this.context || isSameContext(context, this.context)) return;
    // Recorded before the wait, so that with overlapping calls the latest context is the one
    // `start` reads. They all wait for the same exit; the first to resume forks, and the others
    // find it running.
    this.context = context;
    if (!this.running || this.isShuttingDown) return;
    await this.stop();
    this.start();
  }

  /**
   * The model goes through a file and needs no running process. A blank name is written as null,
   * and the caller doesn't wait for the write.
   */
  syncModel(modelRef: string | null): void {
    const path = join(this.devFolder, "langgraph-runtime-model.json");
    const write = () => replaceFile(path, JSON.stringify({ modelRef: modelRef?.trim() || null }));
    void logFailureOf(write, this.options.log, "[langgraph-sidecar] failed to sync Studio model:");
  }

  syncErrorReportIdentity(update: IdentityUpdate): void {
    // An update with an older generation came late and is dropped; one with the same generation
    // still replaces the last.
    if (update.generation < this.identityUpdate.generation) return;
    this.identityUpdate = update;
    this.sendIdentity();
  }

  getConfig(): StudioAddress | null {
    return this.config;
  }

  getCurrentPid(): number | null {
    return this.running?.child.pid ?? null;
  }

  shutdown(): Promise<void> {
    // Set before the wait, so that a `syncContext` waiting for the same exit can't start a new
    // process afterwards.
    this.isShuttingDown = true;
    return this.stop();
  }

  private async stop(): Promise<void> {
    // A descriptor may still lie there from an earlier run, even if this instance never started
    // anything.
    if (!this.running) return this.removeDescriptor();
    const { child, exited } = this.running;
    child.postMessage({ type: "shutdown" } satisfies ShutdownMessage);
    const timer = setTimeout(() => child.kill(), TIME_TO_OBEY_MS);
    await exited;
    // Otherwise the timer would still fire and call `kill` on a process that has already ended.
    clearTimeout(timer);
  }

  private environment(): Record<string, string> {
    // These names are taken out of the given environment, so that an inherited value can't pass
    // for the current context. Only account and company are put back, and only when there is a
    // context.
    const names = ["ACCOUNT_ID", "COMPANY_ID", "USER_ID", "TENANT_ID"].map((name) => `KORVANE_LANGGRAPH_DEV_${name}`);
    // What is kept is spread after the default, so a LOG_LEVEL in the options wins over "error".
    const kept = Object.entries(this.options.env).filter(([name]) => !names.includes(name));
    // The graph server would fill our log with every request.
    const env = { LOG_LEVEL: "error", ...Object.fromEntries(kept) };
    if (!this.context) return env;
    const { accountId, companyId } = this.context;
    return { ...env, KORVANE_LANGGRAPH_DEV_ACCOUNT_ID: accountId, KORVANE_LANGGRAPH_DEV_COMPANY_ID: companyId };
  }

  private receiveReady(message: unknown): void {
    // Supervisor requests arrive on the same channel; whatever is no ready message is passed over
    // here.
    const ready = check(GraphStudioReadyMessage, message);
    if (!ready.ok) return;
    const { type: _, ...config } = ready.value;
    this.config = config;
    // The config is already set, so a failed write costs the file but not `getConfig`.
    try {
      replaceFileSync(this.descriptorPath, JSON.stringify(config), { mode: 0o600 });
    } catch (error) {
      this.options.log.error("[langgraph-sidecar] failed to write descriptor:", error);
    }
  }

  private removeDescriptor(): void {
    try {
      rmSync(this.descriptorPath, { force: true });
    } catch (error) {
      this.options.log.error("[langgraph-sidecar] failed to clear descriptor:", error);
    }
  }

  private sendIdentity(): void {
    if (this.isShuttingDown) return;
    const message = { type: "error-report.identity", ...this.identityUpdate } satisfies ErrorReportIdentityMessage;
    this.running?.child.postMessage(message);
  }
}

function logLines(output: Readable | null, log: (text: string) => void): void {
  output?.on("data", (chunk) => log(String(chunk).trimEnd()));
}
