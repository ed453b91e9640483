import type { CdpConnection } from "../../connection/CdpConnection.ts";
import type { PageDialogs } from "./PageDialogs.ts";

/** As long as the agent waits for one call. */
const AWAKE_MS = 120_000;

interface AwakePage {
  timer?: NodeJS.Timeout;
  isInFront?: boolean;
}

/**
 * A page behind another tab loses clicks without a word, draws nothing and lets its timers wait. These are kept going,
 * as if each were in front and had the keyboard, until two minutes after their last use.
 */
export class AwakePages {
  /** By the session that keeps it so, which is that of its dialogs. */
  private readonly bySession = new Map<string, AwakePage>();

  constructor(
    private readonly connection: CdpConnection,
    private readonly dialogs: PageDialogs,
  ) {}

  /** One that is in front is awake by itself, and tells whether it has the keyboard. */
  async wake(pageId: string, isInFront = false): Promise<void> {
    const { sessionId } = await this.dialogs.watch(pageId);
    const page = this.bySession.get(sessionId) ?? {};
    this.bySession.set(sessionId, page);
    clearTimeout(page.timer);
    page.timer = setTimeout(() => void this.letSleep(sessionId), AWAKE_MS).unref();
    if (page.isInFront !== isInFront) await this.emulateFocus(sessionId, !isInFront);
    page.isInFront = isInFront;
  }

  private async letSleep(sessionId: string): Promise<void> {
    this.bySession.delete(sessionId);
    await this.emulateFocus(sessionId, false);
  }

  /** A page that has crashed or is held up answers late or never, which is no reason to keep the caller. */
  private async emulateFocus(sessionId: string, enabled: boolean): Promise<void> {
    const options = { timeoutMs: 500 };
    await this.connection.send("Emulation.setFocusEmulationEnabled", { enabled }, sessionId, options).catch(() => {});
  }
}
