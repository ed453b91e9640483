/** A session has one plan document, which holds the plan of its newest proposal. */
export interface PlanReference {
  sessionId: string;
  sourceMessageId: string;
}

export interface PlanDocumentClient {
  /** After a write that failed, this is the text that could not be saved. */
  read(plan: PlanReference): Promise<{ markdown: string; isUnsaved?: true }>;
  /** Resolves once written. The writes of one session reach the file in the order of their calls. */
  queueWrite(plan: PlanReference, markdown: string): Promise<void>;
  /** Resolves when the file holds the last text given. Tries a failed write once more, and fails with it. */
  waitForWrites(plan: PlanReference): Promise<void>;
}

type PlanBridge = Pick<Window["desktopAPI"]["plan"], "read" | "write">;

/** Shared by the plan's tab, which writes, and the chat, which must not decide on a plan before it is written. */
export const planDocumentClient = createPlanDocumentQueue(() => window.desktopAPI?.plan);

export function createPlanDocumentQueue(getBridge: () => PlanBridge | undefined): PlanDocumentClient {
  /** Each session's last write, for as long as it is under way or has failed. */
  const unsaved = new Map<
    string,
    { sourceMessageId: string; markdown: string; settled: Promise<void>; hasFailed: boolean }
  >();

  function bridge(): PlanBridge {
    const found = getBridge();
    if (!found) throw new Error("Plan document API is unavailable");
    return found;
  }

  function queueWrite({ sessionId, sourceMessageId }: PlanReference, markdown: string): Promise<void> {
    const before = unsaved.get(sessionId)?.settled ?? Promise.resolve();
    const written = before.then(() => bridge().write(sessionId, markdown));
    const settled = written.then(
      () => void (unsaved.get(sessionId) === write && unsaved.delete(sessionId)),
      (error) => {
        write.hasFailed = true;
        console.error("[plan-review] failed to write the plan document", { sessionId, error });
      },
    );
    const write = { sourceMessageId, markdown, settled, hasFailed: false };
    unsaved.set(sessionId, write);
    return written;
  }

  /** Waits until nothing is under way, and gives the text that is then still not in the file. */
  async function unsavedText({ sessionId, sourceMessageId }: PlanReference): Promise<string | undefined> {
    for (let write = unsaved.get(sessionId); write; write = unsaved.get(sessionId)) {
      // The edit of an earlier plan must not replace what the agent has proposed since.
      if (write.hasFailed) return write.sourceMessageId === sourceMessageId ? write.markdown : undefined;
      await write.settled;
    }
    return undefined;
  }

  return {
    queueWrite,
    async read(plan) {
      const markdown = await unsavedText(plan);
      return markdown === undefined ? bridge().read(plan.sessionId) : { markdown, isUnsaved: true };
    },
    async waitForWrites(plan) {
      const markdown = await unsavedText(plan);
      if (markdown !== undefined) await queueWrite(plan, markdown);
    },
  };
}
