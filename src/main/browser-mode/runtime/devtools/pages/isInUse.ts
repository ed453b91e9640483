import type { CdpConnection } from "../connection/CdpConnection.ts";
import { fieldsOf } from "../connection/cdpFields.ts";
import { evaluateInSession } from "../connection/evaluateInSession.ts";
import { withBarePageSession } from "../targets/sessions.ts";
import { listTargets } from "../targets/targetInfo.ts";
import { pageActionScript } from "./pageScripts.ts";

const WAS_PRESSED = "navigator.userActivation.isActive";

/** Whether somebody has pressed a key or the mouse in that page, or in a frame, within the last seconds. */
export function isInUse(connection: CdpConnection, pageId: string): Promise<boolean> {
  return withBarePageSession(connection, pageId, async (sessionId) => {
    const isPageInUse = await evaluateInSession(connection, sessionId, { expression: pageActionScript("isInUse") });
    return isPageInUse === true || isForeignFrameInUse(connection, sessionId);
  });
}

async function isForeignFrameInUse(connection: CdpConnection, sessionId: string): Promise<boolean> {
  const send = (method: string, params: object) => connection.send(method, { ...params }, sessionId);
  const { result } = await send("Runtime.evaluate", { expression: pageActionScript("foreignFrameInFocus") });
  const { objectId } = fieldsOf(result);
  if (!objectId) return false;
  const { node } = await send("DOM.describeNode", { objectId });
  await send("Runtime.releaseObject", { objectId });
  const frameId = String(fieldsOf(node).frameId);
  const world = await send("Page.createIsolatedWorld", { frameId }).catch(() => undefined);
  // Most have a process of their own, which this session doesn't reach. The browser finds only what it has listed.
  if (!world) await listTargets(connection);
  const script = { expression: WAS_PRESSED, contextId: world?.executionContextId };
  const ask = (frameSession: string) => evaluateInSession(connection, frameSession, script);
  return (await (world ? ask(sessionId) : withBarePageSession(connection, frameId, ask))) === true;
}
