import { setTimeout as delay } from "node:timers/promises";
import { EXTENSION_ERROR_REPORT_IDENTITY_KEY, EXTENSION_RUNTIME_KEY, type ExtensionRuntime } from "@korvane/protocol";
import type { ErrorReportIdentityUpdate } from "#shared/auth/sessionRecords.ts";
import { browserModeErrorCode } from "#shared/browser-mode/BrowserModeError.ts";
import { errorMessage } from "#shared/errorMessage.ts";
import { summarizeError } from "#shared/logging/summarizeError.ts";
import type { LogBrowserMode } from "../../../../telemetry/log/BrowserConsoleLog.ts";
import type { CdpConnection } from "../connection/CdpConnection.ts";
import { isCdpConnectionClosed } from "../connection/CdpError.ts";
import { evaluateInSession } from "../connection/evaluateInSession.ts";
import { scriptCall } from "../connection/scriptCall.ts";
import { withWorkerSession } from "../targets/sessions.ts";
import { isBrowserExtensionWorker, listTargets } from "../targets/targetInfo.ts";
import storeSessionEntries from "./storeSessionEntries.page.ts?script";

/** A worker is announced, and runs scripts, before the browser has given it the functions of an extension. */
const WRITE_ATTEMPTS = 50;
const PAUSE_MS = 200;
const LATE_ANSWERS = 10;

/**
 * Tells our extension which browser it runs in, and under whose name it reports its errors.
 * Failures are logged, never raised.
 */
export class ExtensionIdentityWriter {
  private latest: ErrorReportIdentityUpdate = { generation: 0, identity: null };
  private isFollowingWorkers = false;

  constructor(
    private readonly connection: CdpConnection,
    private readonly logBrowserMode: LogBrowserMode,
    private readonly runtime?: ExtensionRuntime,
  ) {}

  async sync(update: ErrorReportIdentityUpdate): Promise<void> {
    if (update.generation < this.latest.generation) return;
    this.latest = update;
    await this.insist(async () => {
      await this.ensureDiscovery();
      const workers = (await listTargets(this.connection)).filter(isBrowserExtensionWorker);
      await Promise.all(workers.map(({ targetId }) => this.write(targetId)));
    });
  }

  private async ensureDiscovery(): Promise<void> {
    if (this.isFollowingWorkers) return;
    this.isFollowingWorkers = true;
    this.connection.onEvent("Target.targetCreated", ({ targetInfo }) => {
      if (isBrowserExtensionWorker(targetInfo)) void this.write(targetInfo.targetId);
    });
    await this.connection.send("Target.setDiscoverTargets", { discover: true });
  }

  private async write(workerId: string): Promise<void> {
    // The identity is read only once attached, so that a slow write can't put an older one over a newer.
    const store = async (sessionId: string) => {
      for (let attempt = 0; attempt < WRITE_ATTEMPTS; attempt++) {
        const expression = scriptCall(storeSessionEntries, {
          [EXTENSION_ERROR_REPORT_IDENTITY_KEY]: this.latest,
          [EXTENSION_RUNTIME_KEY]: this.runtime,
        });
        if ((await evaluateInSession(this.connection, sessionId, { expression })) !== false) return;
        await delay(PAUSE_MS, undefined, { ref: false });
      }
      throw new Error("the extension's worker has no session storage");
    };
    await this.insist(() => withWorkerSession(this.connection, workerId, store));
  }

  /** On a busy computer a browser that has just started answers late, and an extension that isn't told can do nothing. */
  private async insist(work: () => Promise<void>, lateAnswers = 0): Promise<void> {
    try {
      await work();
    } catch (error) {
      const isLate = browserModeErrorCode(error) === "CDP_COMMAND_TIMEOUT" && lateAnswers < LATE_ANSWERS;
      if (isLate) return this.insist(work, lateAnswers + 1);
      if (isCdpConnectionClosed(error) && this.connection.isClosed()) return;
      const details = { error: errorMessage(error), ...summarizeError(error) };
      this.logBrowserMode("warn", "[native-cdp] failed to sync extension identity", details);
    }
  }
}
