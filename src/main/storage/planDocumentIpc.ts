/*
 * Reads and writes the plan.md of one session for callers of the IPC registry. Both handlers turn
 * the session id into a path below the folders of the ready account and company, so a caller never
 * names a path, and a request without a context fails. Writes go through a queue keyed by that
 * path and replace the file by way of a temporary one; reads don't use the queue.
 */
import { randomUUID } from "node:crypto";
import { access, readFile } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import { replaceFile } from "@korvane/files";
import type { AppContext } from "@korvane/protocol";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import { SerialQueue } from "#shared/SerialQueue.ts";
import type { IpcRegistry } from "../app/IpcRegistry.ts";

/**
 * Counted in UTF-8 bytes, not characters: 400,000 characters of three bytes each make 1,200,000
 * and are refused.
 */
const PLAN_MAX_BYTES = 1_000_000;

export interface PlanDocumentAccess {
  korvaneHome: string;
  /**
   * Asked again for each request, so a switch of company changes the path from the next request
   * on.
   */
  getReadyContext(): AppContext | null;
  log: Logger;
}

/** A session's plan is a file of the agent's, which the user may edit too. */
export function registerPlanDocumentIpc(
  registry: IpcRegistry,
  { korvaneHome, getReadyContext, log }: PlanDocumentAccess,
): void {
  // One queue for the whole registration; a queue made per request would put nothing in order.
  const writes = new SerialQueue();
  const pathOf = (sessionId: unknown) => resolvePlanDocumentPath(korvaneHome, getReadyContext(), sessionId);

  registry
    .handle(IpcChannels.PLAN_DOCUMENT_READ, async (_sender, sessionId) => ({
      markdown: await readFile(pathOf(sessionId), "utf8"),
    }))
    .handle(IpcChannels.PLAN_DOCUMENT_WRITE, async (_sender, sessionId, markdown) => {
      if (typeof sessionId !== "string" || typeof markdown !== "string") {
        throw new Error("Invalid plan document write request");
      }
      // Fixed before the write waits its turn, so a switch of company meanwhile can't redirect the
      // text.
      const filePath = pathOf(sessionId);
      const bytes = Buffer.byteLength(markdown);
      if (bytes > PLAN_MAX_BYTES) throw new Error("Plan document is too large");
      try {
        const temporaryName = `.plan-editor-${randomUUID()}.stage`;
        await writes.run(filePath, async () => {
          // The agent makes a session's folder and deletes it with the session. It must not come back.
          await access(dirname(filePath));
          await replaceFile(filePath, markdown, { mode: 0o600, temporaryName });
        });
      } catch (error) {
        // Logged and thrown on, so the caller learns that the text was not written.
        log.warn("[PlanDocumentIpc] plan.md not written", { sessionId }, error);
        throw error;
      }
      log.info("[PlanDocumentIpc] plan.md written", { sessionId, filePath, bytes });
    });
}

function resolvePlanDocumentPath(korvaneHome: string, context: AppContext | null, sessionId: unknown): string {
  if (typeof sessionId !== "string") throw new Error("Invalid plan document session id");
  if (!context) throw new Error("Plan document is unavailable without an active account");
  const account = folderName(context.accountId, "account");
  const company = folderName(context.companyId, "company");
  const session = folderName(sessionId, "session");
  return resolve(korvaneHome, "accounts", account, "companies", company, "sessions", session, "plan.md");
}

/** An id becomes a folder, so it may hold nothing that leads elsewhere. */
function folderName(id: string, what: "account" | "company" | "session"): string {
  // The first character must be a letter or a digit, so "", ".." and "/x" are refused while
  // "a_1-b" passes.
  if (!/^[A-Za-z0-9][A-Za-z0-9_-]*$/.test(id)) throw new Error(`Invalid plan document ${what} id`);
  return id;
}
