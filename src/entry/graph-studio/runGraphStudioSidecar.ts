/*
 * Runs the graph studio in a helper process: it starts reporting, listens for identity and
 * shutdown messages, loads and starts the studio, and posts the studio's ready message to the
 * parent. After that a shutdown message closes the studio and exits with code 0, whereas a failure
 * on the way there is captured, flushed and exits with code 1.
 */
import { keepEarlyMessages } from "@korvane/agent-core/early";
import type { startGraphStudio } from "@korvane/graph-studio";
import { check, ShutdownMessage } from "@korvane/protocol";
import type { Variables } from "@korvane/settings";
import type { ParentPort } from "@korvane/shell/helper";
import { createErrorReportIdentityListener } from "#shared/failures/errorReportIdentity.ts";
import { startHelperReporting } from "../startHelperReporting.ts";

const FLUSH_LIMIT_MS = 2_000;

export interface SidecarEntryOptions {
  parentPort: ParentPort | null;
  env: Variables;
  loadStudio(): Promise<{ startGraphStudio: typeof startGraphStudio }>;
  exit(code: number): void;
}

/** Serves the agent's graph until the main process asks for the end. */
export async function runGraphStudioSidecar({ parentPort, env, loadStudio, exit }: SidecarEntryOptions): Promise<void> {
  const client = startHelperReporting(env, "langgraph");
  try {
    if (!parentPort) throw new Error("The graph studio runs only as a helper process of the application");
    const followIdentity = createErrorReportIdentityListener((identity) => client?.setIdentity(identity));
    // The listener is attached before the studio loads, and the promise remembers that it was
    // resolved. A shutdown that arrives during the start is therefore not lost, and a repeated one
    // changes nothing.
    const stopped = new Promise<void>((resolve) => {
      parentPort.on("message", ({ data }) => {
        followIdentity(data);
        if (check(ShutdownMessage, data).ok) resolve();
      });
    });
    const studio = await (await loadStudio()).startGraphStudio(keepEarlyMessages(parentPort), env);
    parentPort.postMessage(studio.ready);
    // A shutdown that came during the start is obeyed now.
    void stopped.then(studio.close).finally(() => exit(0));
  } catch (error) {
    client?.capture(error);
    await client?.flush(FLUSH_LIMIT_MS).catch(() => false);
    console.error("[langgraph-entry] fatal:", error);
    exit(1);
  }
}
