import type { CdpConnection, CdpSender } from "../connection/CdpConnection.ts";
import { requiredString } from "../connection/cdpFields.ts";

type SessionWork<Result> = (sessionId: string) => Promise<Result>;

/** The session may serve another operation afterwards, so work that enables a further domain disables it again. */
export function withPageSession<Result>(
  connection: CdpConnection,
  pageId: string,
  work: SessionWork<Result>,
): Promise<Result> {
  return withBarePageSession(connection, pageId, async (sessionId) => {
    await connection.send("Page.enable", {}, sessionId);
    return work(sessionId);
  });
}

/** Without "Page.enable", which a page that has crashed, or still waits for its document, doesn't answer. */
export async function withBarePageSession<Result>(
  connection: CdpConnection,
  pageId: string,
  work: SessionWork<Result>,
): Promise<Result> {
  const sessionId = await acquirePageSession(connection, pageId);
  try {
    return await work(sessionId);
  } finally {
    await releasePageSession(connection, pageId, sessionId);
  }
}

export async function acquirePageSession(connection: CdpConnection, pageId: string): Promise<string> {
  return connection.heldPages.takeSession(pageId) ?? attachSession(connection, pageId);
}

/** The only safe way to end a page's session: a plain detach would cost the page its passkeys. Never fails. */
export async function releasePageSession(connection: CdpConnection, pageId: string, sessionId: string): Promise<void> {
  if (!connection.heldPages.keepSession(pageId, sessionId)) await detachSession(connection, sessionId);
}

/** No session of the page is detached until the returned function is called. */
export function holdPageSessions(connection: CdpConnection, pageId: string): () => Promise<void> {
  const endHold = connection.heldPages.hold(pageId);
  return async () => {
    await Promise.all(endHold().map((sessionId) => detachSession(connection, sessionId)));
  };
}

export async function withWorkerSession<Result>(
  sender: CdpSender,
  workerId: string,
  work: SessionWork<Result>,
): Promise<Result> {
  const sessionId = await attachSession(sender, workerId, "Target.attachToTarget extension service worker sessionId");
  try {
    return await work(sessionId);
  } finally {
    await detachSession(sender, sessionId);
  }
}

async function attachSession(sender: CdpSender, targetId: string, itemName = "Target.attachToTarget sessionId") {
  const { sessionId } = await sender.send("Target.attachToTarget", { targetId, flatten: true });
  return requiredString(sessionId, itemName);
}

/** The target may be gone already, and the caller's own error is the one that matters. */
async function detachSession(sender: CdpSender, sessionId: string): Promise<void> {
  await sender.send("Target.detachFromTarget", { sessionId }).catch(() => {});
}
