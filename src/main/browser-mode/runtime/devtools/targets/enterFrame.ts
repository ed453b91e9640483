import { openRecord, z } from "@korvane/protocol";
import type { CdpConnection, CdpSender } from "../connection/CdpConnection.ts";
import { fieldsOf, requiredString } from "../connection/cdpFields.ts";
import { scriptCall } from "../connection/scriptCall.ts";
import cornerOf from "../pages/reading/cornerOf.page.ts?script";
import { type Point, PointAnswer } from "../pages/reading/pageAnswers.ts";
import requireReach from "../pages/reading/requireReach.page.ts?script";
import { withBarePageSession } from "./sessions.ts";

const Corner = openRecord({ x: z.number(), y: z.number(), scale: z.number() });

/** A page, or a frame in it. Either takes what the page's session takes. */
export interface PagePart extends CdpSender {
  /** Where that point of a frame lies in the page. */
  toPage?(point: Point): Promise<Point>;
}

/**
 * A frame is a page within the page: its scripts run in its own world, where a look is kept, and the pointer's places are counted
 * from its corner. `sessionId` is that of the whole page, and `element` the frame's in what is around it.
 */
export async function enterFrame<Result>(
  connection: CdpConnection,
  { around, sessionId, element }: { around: PagePart; sessionId: string; element: string },
  work: (frame: PagePart) => Promise<Result>,
): Promise<Result> {
  const toPage = async ({ x, y }: Point) => {
    const call = { functionDeclaration: cornerOf, objectId: element, arguments: [{ objectId: element }] };
    const { result } = await around.send("Runtime.callFunctionOn", { ...call, returnByValue: true }, sessionId);
    const corner = Corner.parse(fieldsOf(result).value);
    const point = { x: corner.x + x * corner.scale, y: corner.y + y * corner.scale };
    return around.toPage ? around.toPage(point) : point;
  };
  const frameOver = (send: CdpSender["send"]): PagePart => ({
    toPage,
    async send(method, params = {}, ...more) {
      if (method === "Runtime.evaluate") {
        const expression = `(${scriptCall(requireReach)}, ${params.expression})`;
        return send(method, { ...params, expression }, ...more);
      }
      if (!method.startsWith("Input.")) return send(method, params, ...more);
      // The browser hands it on to what lies there, or has the focus.
      const point = PointAnswer.safeParse(params).data;
      return connection.send(method, { ...params, ...(point && (await toPage(point))) }, ...more);
    },
  });

  const { node } = await around.send("DOM.describeNode", { objectId: element }, sessionId);
  const { frameId, contentDocument } = fieldsOf(node);
  if (!contentDocument) {
    // Another site's has a process of its own.
    return withBarePageSession(connection, requiredString(frameId, "Frame"), (ownId) =>
      work(frameOver((method, params, _sessionId, limit) => connection.send(method, params, ownId, limit))),
    );
  }
  const { backendNodeId } = fieldsOf(contentDocument);
  const { object } = await around.send("DOM.resolveNode", { backendNodeId }, sessionId);
  const { objectId } = fieldsOf(object);
  return work(
    frameOver((method, { expression, ...params } = {}, ...more) => {
      if (method !== "Runtime.evaluate") return around.send(method, params, ...more);
      const call = { ...params, functionDeclaration: `() => (${expression})`, objectId };
      return around.send("Runtime.callFunctionOn", call, ...more);
    }),
  );
}
