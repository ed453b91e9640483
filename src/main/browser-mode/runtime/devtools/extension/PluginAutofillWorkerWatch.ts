import type { PluginAutofillBootstrap } from "@korvane/protocol";
import type { CdpConnection, CdpSender } from "../connection/CdpConnection.ts";
import { TargetDiscovery } from "../targets/TargetDiscovery.ts";
import { isBrowserExtensionWorker } from "../targets/targetInfo.ts";
import { bootstrapPluginAutofill } from "./bootstrapPluginAutofill.ts";

/** Null when the launch is no longer current. */
export type BootstrapProvider = () => PluginAutofillBootstrap | null | Promise<PluginAutofillBootstrap | null>;

const COMMAND_TIMEOUT_MS = 2000;
const RETRY_DELAYS_MS = [100, 250, 500, 1000];

/** The browser stops and restarts an extension's worker as it likes; each new one needs the bootstrap again. */
export class PluginAutofillWorkerWatch {
  private disposed = false;
  private running = false;
  private runRequested = false;
  private retryCount = 0;
  private retryTimer: NodeJS.Timeout | undefined;
  private readonly discovery: TargetDiscovery;

  private readonly sender: CdpSender = {
    send: async (method, params, sessionId) => {
      if (this.disposed && method !== "Target.detachFromTarget") {
        throw new Error("Plugin autofill worker subscription disposed");
      }
      return this.connection.send(method, params, sessionId, { timeoutMs: COMMAND_TIMEOUT_MS });
    },
  };

  constructor(
    private readonly connection: CdpConnection,
    private readonly provideBootstrap: BootstrapProvider,
  ) {
    const events = { ...this.sender, onEvent: connection.onEvent.bind(connection) };
    this.discovery = new TargetDiscovery(events, {
      onTarget: (target) => {
        if (!isBrowserExtensionWorker(target)) return;
        this.resetRetries();
        void this.requestRun();
      },
    });
    // Should the listing fail, the worker's next start is still seen.
    this.discovery.start().catch(() => {});
  }

  dispose(): void {
    this.disposed = true;
    this.resetRetries();
    this.discovery.stop();
  }

  /** One run at a time; requests that come meanwhile are served by one more. */
  private async requestRun(): Promise<void> {
    this.runRequested = true;
    if (this.running) return;
    this.running = true;
    while (this.runRequested && !this.disposed) {
      this.runRequested = false;
      if (await this.supplyWorker()) this.resetRetries();
      else if (!this.runRequested) this.scheduleRetry();
    }
    this.running = false;
  }

  /** False when it is worth trying again. */
  private async supplyWorker(): Promise<boolean> {
    try {
      const bootstrap = await this.provideBootstrap();
      return !bootstrap || (await bootstrapPluginAutofill(this.sender, bootstrap));
    } catch {
      return false;
    }
  }

  private scheduleRetry(): void {
    const delayMs = RETRY_DELAYS_MS[this.retryCount++];
    if (delayMs !== undefined && !this.disposed) this.retryTimer = setTimeout(() => this.requestRun(), delayMs).unref();
  }

  private resetRetries(): void {
    clearTimeout(this.retryTimer);
    this.retryCount = 0;
  }
}
