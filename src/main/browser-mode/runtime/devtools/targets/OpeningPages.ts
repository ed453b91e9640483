import type { CdpConnection } from "../connection/CdpConnection.ts";
import { readRecord } from "../connection/cdpFields.ts";
import { releasePageSession } from "./sessions.ts";
import { PageTarget } from "./targetInfo.ts";

type Preparation = (page: PageTarget) => Promise<unknown>;

/** A page that opens runs nothing before whoever wants to follow it does so. */
export class OpeningPages {
  private readonly preparations = new Set<Preparation>();

  constructor(private readonly connection: CdpConnection) {
    connection.onEvent("Target.attachedToTarget", ({ sessionId, targetInfo, waitingForDebugger }) => {
      if (waitingForDebugger === true) void this.open(readRecord(PageTarget, targetInfo), String(sessionId));
    });
  }

  /** It is the browser's first command, and answered once that has started. */
  async follow(timeoutMs: number): Promise<void> {
    const params = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter: [{ type: "page" }] };
    await this.connection.send("Target.setAutoAttach", params, undefined, { timeoutMs });
  }

  /** Until the returned function is called, each page that opens waits for this. */
  prepare(preparation: Preparation): () => void {
    this.preparations.add(preparation);
    return () => void this.preparations.delete(preparation);
  }

  private async open(page: PageTarget | undefined, sessionId: string): Promise<void> {
    if (page) await Promise.allSettled([...this.preparations].map((prepare) => prepare(page)));
    // It may have closed meanwhile.
    await this.connection.send("Runtime.runIfWaitingForDebugger", {}, sessionId).catch(() => {});
    if (page) await releasePageSession(this.connection, page.targetId, sessionId);
  }
}
