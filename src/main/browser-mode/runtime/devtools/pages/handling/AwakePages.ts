import type { CdpConnection } from "../../connection/CdpConnection.ts";
import { acquirePageSession, releasePageSession } from "../../targets/sessions.ts";

/** As long as the agent waits for one call. */
const AWAKE_MS = 120_000;

interface AwakePage {
  sessionId: Promise<string>;
  timer?: NodeJS.Timeout;
  isInFront?: boolean;
}

/**
 * A page behind another tab loses clicks without a word, draws nothing and lets its timers wait. These are kept going,
 * as if each were in front and had the keyboard, until two minutes after their last use.
 */
export class AwakePages {
  private readonly byPage = new Map<string, AwakePage>();

  constructor(private readonly connection: CdpConnection) {}

  /** One that is in front is awake by itself, and tells whether it has the keyboard. */
  async wake(pageId: string, isInFront = false): Promise<void> {
    const page = this.byPage.get(pageId) ?? { sessionId: this.begin(pageId) };
    this.byPage.set(pageId, page);
    clearTimeout(page.timer);
    page.timer = setTimeout(() => void this.letSleep(pageId), AWAKE_MS).unref();
    const sessionId = await page.sessionId;
    if (page.isInFront !== isInFront) await this.emulateFocus(sessionId, !isInFront);
    page.isInFront = isInFront;
  }

  private async begin(pageId: string): Promise<string> {
    try {
      const sessionId = await acquirePageSession(this.connection, pageId);
      const forget = this.connection.onEvent("Target.detachedFromTarget", (detached) => {
        if (detached.sessionId !== sessionId) return;
        forget();
        clearTimeout(this.byPage.get(pageId)?.timer);
        this.byPage.delete(pageId);
      });
      return sessionId;
    } catch (error) {
      this.byPage.delete(pageId);
      throw error;
    }
  }

  private async letSleep(pageId: string): Promise<void> {
    const sessionId = await this.byPage.get(pageId)?.sessionId;
    this.byPage.delete(pageId);
    if (!sessionId || this.connection.isClosed()) return;
    await this.emulateFocus(sessionId, false);
    await releasePageSession(this.connection, pageId, sessionId);
  }

  /** A page that has crashed or is held up answers late or never, which is no reason to keep the caller. */
  private async emulateFocus(sessionId: string, enabled: boolean): Promise<void> {
    const options = { timeoutMs: 500 };
    await this.connection.send("Emulation.setFocusEmulationEnabled", { enabled }, sessionId, options).catch(() => {});
  }
}
