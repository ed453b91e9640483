export interface PlanDocumentClient {
  /** After a write that failed, this is the text that could not be saved. */
  read(sessionId: string): Promise<{ markdown: string }>;
  /** Resolves once written. The writes of one session reach the file in the order of their calls. */
  queueWrite(sessionId: string, markdown: string): Promise<void>;
  /** Resolves when the file holds the last text given. Tries a failed write once more, and fails with it. */
  waitForWrites(sessionId: string): Promise<void>;
}

type PlanBridge = Pick<Window["desktopAPI"]["plan"], "read" | "write">;

/** Shared by the plan's tab, which writes, and the chat, which must not decide on a plan before it is written. */
export const planDocumentClient = createPlanDocumentQueue(() => window.desktopAPI?.plan);

export function createPlanDocumentQueue(getBridge: () => PlanBridge | undefined): PlanDocumentClient {
  /** Each session's last write, for as long as it is under way or has failed. */
  const unsaved = new Map<string, { markdown: string; settled: Promise<void>; hasFailed: boolean }>();

  function bridge(): PlanBridge {
    const found = getBridge();
    if (!found) throw new Error("Plan document API is unavailable");
    return found;
  }

  function queueWrite(sessionId: string, markdown: string): Promise<void> {
    const before = unsaved.get(sessionId)?.settled ?? Promise.resolve();
    const written = before.then(() => bridge().write(sessionId, markdown));
    const settled = written.then(
      () => void (unsaved.get(sessionId) === write && unsaved.delete(sessionId)),
      (error) => {
        write.hasFailed = true;
        console.error("[plan-review] failed to write the plan document", { sessionId, error });
      },
    );
    const write = { markdown, settled, hasFailed: false };
    unsaved.set(sessionId, write);
    return written;
  }

  /** Waits until nothing is under way, and gives the text that is then still not in the file. */
  async function unsavedText(sessionId: string): Promise<string | undefined> {
    for (let write = unsaved.get(sessionId); write; write = unsaved.get(sessionId)) {
      if (write.hasFailed) return write.markdown;
      await write.settled;
    }
    return undefined;
  }

  return {
    queueWrite,
    async read(sessionId) {
      const markdown = await unsavedText(sessionId);
      return markdown === undefined ? bridge().read(sessionId) : { markdown };
    },
    async waitForWrites(sessionId) {
      const markdown = await unsavedText(sessionId);
      if (markdown !== undefined) await queueWrite(sessionId, markdown);
    },
  };
}
