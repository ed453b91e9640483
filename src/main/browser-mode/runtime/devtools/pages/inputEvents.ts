import type { CdpConnection } from "../connection/CdpConnection.ts";
import { CdpError } from "../connection/CdpError.ts";
import { evaluateInSession } from "../connection/evaluateInSession.ts";
import { withPageSession } from "../targets/sessions.ts";
import { pageActionScript } from "./pageScripts.ts";
import type { Point } from "./pageScriptTerms.ts";

export type MouseButton = "left" | "middle" | "right";

const ENTER = { key: "Enter", code: "Enter", windowsVirtualKeyCode: 13 };

export function sendClick(connection: CdpConnection, pageId: string, point: Point) {
  return withPageSession(connection, pageId, (sessionId) =>
    pressAndRelease(connection, sessionId, { ...point, button: "left", clickCount: 1 }),
  );
}

/** Fails, with nothing clicked, when the element has left the point by the time of the press. */
export function sendClicksTo(
  connection: CdpConnection,
  pageId: string,
  elementIndex: number,
  { clicks, ...press }: Point & { button: MouseButton; clicks: number },
) {
  return withPageSession(connection, pageId, async (sessionId) => {
    const evaluate = (expression: string) => evaluateInSession(connection, sessionId, { expression });
    // A click that takes the page away takes the answer with it.
    const missed = evaluate(pageActionScript("missesNextPress", elementIndex)).catch(() => false);
    // Scripts run in order, but input may overtake them.
    await evaluate("0");
    for (let clickCount = 1; clickCount <= clicks; clickCount++) {
      await pressAndRelease(connection, sessionId, { ...press, clickCount });
      if ((await missed) !== true) continue;
      throw new CdpError("EVALUATE_FAILED", `elementIndex ${elementIndex} moved away, and nothing was clicked`);
    }
  });
}

async function pressAndRelease(
  connection: CdpConnection,
  sessionId: string,
  press: Point & { button: MouseButton; clickCount: number },
) {
  for (const type of ["mousePressed", "mouseReleased"]) {
    await connection.send("Input.dispatchMouseEvent", { type, ...press }, sessionId);
  }
}

/** Into the element that has the focus. */
export function sendText(connection: CdpConnection, pageId: string, text: string, pressEnter: boolean) {
  return withPageSession(connection, pageId, async (sessionId) => {
    if (text) await connection.send("Input.insertText", { text }, sessionId);
    if (!pressEnter) return;
    // Without its text the key makes no "keypress", and it is that which submits a form.
    await connection.send("Input.dispatchKeyEvent", { type: "keyDown", ...ENTER, text: "\r" }, sessionId);
    await connection.send("Input.dispatchKeyEvent", { type: "keyUp", ...ENTER }, sessionId);
  });
}
