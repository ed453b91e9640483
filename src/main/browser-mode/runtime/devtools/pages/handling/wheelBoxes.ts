import { anyFields } from "@korvane/protocol";
import type { CdpConnection } from "../../connection/CdpConnection.ts";
import { type CdpFields, fieldsOf, readRecords } from "../../connection/cdpFields.ts";
import { evaluateInSession } from "../../connection/evaluateInSession.ts";
import { withPageSession } from "../../targets/sessions.ts";
import { pageActionScript } from "./pageScripts.ts";

const HANDLES = "wheel boxes";

/**
 * Long tables often cut off what lies outside, and scroll by a wheel handler of their own. Only the browser knows who has
 * one: it is one that can keep the page from scrolling. Others, such as a library's, listen to everything.
 */
export async function noteWheelBoxes(connection: CdpConnection, pageId: string): Promise<void> {
  await withPageSession(connection, pageId, async (sessionId) => {
    const send = (method: string, params: CdpFields) => connection.send(method, params, sessionId);
    const expression = pageActionScript("findCuttingBoxes");
    const boxes = await send("Runtime.evaluate", { expression, objectGroup: HANDLES });
    const { objectId } = fieldsOf(boxes.result);
    if (!objectId) return;
    const { result } = await send("Runtime.getProperties", { objectId, ownProperties: true });
    const scrolls = readRecords(anyFields, result).map(async ({ name, value }) => {
      const { objectId: box, subtype } = fieldsOf(value);
      if (subtype !== "node") return [];
      const { listeners } = await send("DOMDebugger.getEventListeners", { objectId: box, pierce: true });
      const heard = readRecords(anyFields, listeners);
      const handles = heard.some((it) => it.type === "wheel" && it.passive === false);
      // What moves its content in other ways, such as a carousel, would stay out of place.
      return handles && heard.some((it) => it.type === "scroll") ? Number(name) : [];
    });
    const indexes = (await Promise.all(scrolls)).flat();
    // A session that goes on would keep what the page has removed.
    await send("Runtime.releaseObjectGroup", { objectGroup: HANDLES });
    await evaluateInSession(connection, sessionId, { expression: pageActionScript("noteWheelBoxes", indexes) });
  });
}
