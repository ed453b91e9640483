import type { CdpConnection } from "../connection/CdpConnection.ts";
import { withPageSession } from "../targets/sessions.ts";
import type { Point } from "./pageScriptTerms.ts";

export type MouseButton = "left" | "middle" | "right";

const ENTER = { key: "Enter", code: "Enter", windowsVirtualKeyCode: 13 };

export function sendClicks(
  connection: CdpConnection,
  pageId: string,
  point: Point,
  button: MouseButton,
  clicks: number,
) {
  return withPageSession(connection, pageId, async (sessionId) => {
    for (let clickCount = 1; clickCount <= clicks; clickCount++) {
      for (const type of ["mousePressed", "mouseReleased"]) {
        await connection.send("Input.dispatchMouseEvent", { type, ...point, button, clickCount }, sessionId);
      }
    }
  });
}

/** Into the element that has the focus. */
export function sendText(connection: CdpConnection, pageId: string, text: string, pressEnter: boolean) {
  return withPageSession(connection, pageId, async (sessionId) => {
    await connection.send("Input.insertText", { text }, sessionId);
    if (!pressEnter) return;
    // Without its text the key makes no "keypress", and it is that which submits a form.
    await connection.send("Input.dispatchKeyEvent", { type: "keyDown", ...ENTER, text: "\r" }, sessionId);
    await connection.send("Input.dispatchKeyEvent", { type: "keyUp", ...ENTER }, sessionId);
  });
}
