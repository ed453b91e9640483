import type { CdpConnection } from "../connection/CdpConnection.ts";
import { CdpError } from "../connection/CdpError.ts";
import { readRecord } from "../connection/cdpFields.ts";
import { evaluateInSession } from "../connection/evaluateInSession.ts";
import { withPageSession } from "../targets/sessions.ts";
import { FieldContentAnswer, PreparedFieldAnswer, pageActionScript } from "./pageScripts.ts";
import type { Point, SeenElement } from "./pageScriptTerms.ts";

export type MouseButton = "left" | "middle" | "right";

const ENTER = { key: "Enter", code: "Enter", windowsVirtualKeyCode: 13 };
const MAX_TOLD_LENGTH = 500;
/** Command on a Mac, Control elsewhere: with it a link opens its new tab behind the one that the person is in. */
const OPENS_BEHIND = process.platform === "darwin" ? 4 : 2;

export function sendClick(connection: CdpConnection, pageId: string, point: Point) {
  return withPageSession(connection, pageId, (sessionId) =>
    pressAndRelease(connection, sessionId, { ...point, button: "left", clickCount: 1 }),
  );
}

/** Fails, with nothing clicked, when the element has left the point or changed by the time of the press. */
export function sendClicksTo(
  connection: CdpConnection,
  pageId: string,
  seen: SeenElement,
  { clicks, ...press }: Point & { button: MouseButton; clicks: number },
) {
  return withPageSession(connection, pageId, async (sessionId) => {
    const evaluate = (expression: string) => evaluateInSession(connection, sessionId, { expression });
    let refusal: unknown;
    const missed = evaluate(pageActionScript("missesNextPress", seen)).catch((error) => {
      refusal = error;
      return false;
    });
    // Scripts run in order, but input may overtake them.
    await evaluate("0");
    // From here on a failure only means that the click has taken the page away.
    if (refusal) throw refusal;
    for (let clickCount = 1; clickCount <= clicks; clickCount++) {
      await pressAndRelease(connection, sessionId, { ...press, clickCount });
      if ((await missed) !== true) continue;
      throw new CdpError("EVALUATE_FAILED", `elementIndex ${seen.index} moved away, and nothing was clicked`);
    }
  });
}

async function pressAndRelease(
  connection: CdpConnection,
  sessionId: string,
  press: Point & { button: MouseButton; clickCount: number },
) {
  const opensTab = pageActionScript("opensTabAt", press);
  const isBehind = await evaluateInSession(connection, sessionId, { expression: opensTab }).catch(() => false);
  for (const type of ["mousePressed", "mouseReleased"]) {
    const modifiers = isBehind === true && type === "mouseReleased" ? OPENS_BEHIND : 0;
    await connection.send("Input.dispatchMouseEvent", { type, ...press, modifiers }, sessionId);
  }
}

/**
 * Replaces what the field holds, and gives what it then holds, unless that is a secret. Fails when it isn't the text,
 * and then presses no Enter.
 */
export function typeInto(
  connection: CdpConnection,
  pageId: string,
  seen: SeenElement,
  { text, submit }: { text: string; submit: boolean },
): Promise<string | undefined> {
  return withPageSession(connection, pageId, async (sessionId) => {
    const evaluate = (expression: string) =>
      evaluateInSession(connection, sessionId, { expression, userGesture: true });
    const field = PreparedFieldAnswer.parse(await evaluate(pageActionScript("prepareField", seen, text)));
    if ("takesFile" in field) throw fileNeeded(seen.index);
    if (!field.isFilled) await connection.send("Input.insertText", { text }, sessionId);
    const content = readRecord(
      FieldContentAnswer,
      await evaluate(pageActionScript("readPreparedField", field.expected)),
    );
    if (!content?.isExpected) {
      const held =
        content?.value === undefined ? "something else" : JSON.stringify(content.value.slice(0, MAX_TOLD_LENGTH));
      throw new CdpError(
        "EVALUATE_FAILED",
        `elementIndex ${seen.index} did not take the text as it is: it now holds ${held}`,
      );
    }
    if (submit) await pressEnter(connection, sessionId);
    return content.value;
  });
}

async function pressEnter(connection: CdpConnection, sessionId: string): Promise<void> {
  // Without its text the key makes no "keypress", and it is that which submits a form.
  await connection.send("Input.dispatchKeyEvent", { type: "keyDown", ...ENTER, text: "\r" }, sessionId);
  await connection.send("Input.dispatchKeyEvent", { type: "keyUp", ...ENTER }, sessionId);
}

export function fileNeeded(elementIndex: number): CdpError {
  return new CdpError("FILE_NEEDED", `elementIndex ${elementIndex} takes a file, which only the user can choose`);
}
