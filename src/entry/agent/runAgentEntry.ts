/*
 * Runs the agent inside a helper process: error reporting comes first, then the listener that
 * follows the signed-in identity, then the gateway, which receives the wrapped port and the
 * failure sink. These steps share one try block, so a failure in any of them is captured, flushed,
 * printed and turned into exit code 1.
 */
import { keepEarlyMessages } from "@korvane/agent-core/early";
import type { FailureSink, ReadWorkbook, runGateway } from "@korvane/agent-core/gateway";
import type { ParentPort } from "@korvane/shell/helper";
import type { ErrorReportClient } from "#shared/failures/ErrorReportClient.ts";
import { createErrorReportIdentityListener } from "#shared/failures/errorReportIdentity.ts";
import { startHelperReporting } from "../startHelperReporting.ts";

const FLUSH_LIMIT_MS = 2_000;

export interface AgentEntryOptions {
  parentPort: ParentPort | null;
  env: Record<string, string | undefined>;
  /** Loaded on demand, so that a gateway that can't even be loaded is reported too. */
  loadGateway(): Promise<{ runGateway: typeof runGateway }>;
  readWorkbook: ReadWorkbook;
  exit(code: number): void;
}

/** Starts error reporting, follows who is signed in, and hands the process over to the agent. */
export async function runAgentEntry({
  parentPort,
  env,
  loadGateway,
  readWorkbook,
  exit,
}: AgentEntryOptions): Promise<void> {
  let client: ErrorReportClient | null = null;
  const failures: FailureSink = {
    // The sink reads client at call time, so it can be built before reporting has started; without
    // a client a capture does nothing. A throw from the client is only logged, so it can't hide
    // the failure being reported.
    capture(error) {
      try {
        client?.capture(error);
      } catch (failure) {
        console.warn("[observability] Utility capture failed", failure);
      }
    },
    flush: async () => client?.flush(FLUSH_LIMIT_MS).catch(() => false),
  };
  try {
    client = startHelperReporting(env, "agent");
    if (!parentPort) throw new Error("The agent runs only as a helper process of the application");
    const followIdentity = createErrorReportIdentityListener((identity) => client?.setIdentity(identity));
    parentPort.on("message", ({ data }) => followIdentity(data));
    // Wrapped before the await below, since messages may arrive while the gateway is still
    // loading.
    const parent = keepEarlyMessages(parentPort);
    await (await loadGateway()).runGateway(parent, failures, readWorkbook);
  } catch (error) {
    failures.capture(error);
    await failures.flush();
    console.error("[agent-entry] fatal:", error);
    exit(1);
  }
}
