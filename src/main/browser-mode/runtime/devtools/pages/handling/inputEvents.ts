import type { BrowserParams, DoneInPage } from "@korvane/protocol";
import type { CdpSender } from "../../connection/CdpConnection.ts";
import { CdpError } from "../../connection/CdpError.ts";
import { type CdpFields, readRecord } from "../../connection/cdpFields.ts";
import { evaluateInSession } from "../../connection/evaluateInSession.ts";
import {
  type Change,
  EndedInputAnswer,
  FieldContentAnswer,
  type Point,
  PointAnswer,
  PreparedFieldAnswer,
} from "../reading/pageAnswers.ts";
import { pageActionScript } from "./pageScripts.ts";

export type MouseButton = NonNullable<BrowserParams<"browser_click">["button"]>;

const ENTER = { key: "Enter", code: "Enter", windowsVirtualKeyCode: 13 };
const SHIFT = 8;
const SELECT_ALL = { key: "a", code: "KeyA", windowsVirtualKeyCode: 65, modifiers: 2, commands: ["selectAll"] };
/** Also a price with its currency. */
const NUMBER = /^[\d.,:/ \p{Sc}-]+$/u;
/** Of the thousands, where another follows for the decimals. */
const GROUPING = /(?<=\d)([.,])(?=\d{3}(?:\1\d{3})*(?!\1)[.,]\d+\D*$)/g;
/** Older pages know a key by its number. */
const KEY_NUMBERS: Partial<Record<string, number>> = { " ": 32, ",": 188, "-": 189, ".": 190, "/": 191 };
const MAX_TOLD_LENGTH = 500;

/** Something that the agent does in a page. A dialog may come before it. */
export interface Act {
  /** All of it is on its way to the page, which gets it even if a dialog comes first. Frames don't tell what they get. */
  isDone?: boolean;
  /** By a dialog. What is still to be sent would otherwise reach the page once that is closed. */
  isHeldUp?: boolean;
  /** Something is filled in there, beside which a link opens. */
  isBesideWork?: boolean;
}

export interface Press extends Point {
  button: MouseButton;
  clicks: number;
  act: Act;
  hasKeyboard?: boolean;
}

/** Fails, with nothing clicked, when what was aimed at has left the point or changed by the time of the press. */
export async function sendClicksAtAim(
  page: CdpSender,
  sessionId: string,
  { clicks, act, ...press }: Press,
): Promise<void> {
  const refused = await guarded(page, sessionId, "guardPress", act, async () => {
    for (let clickCount = 1; clickCount <= clicks && !act.isHeldUp; clickCount++) {
      await pressAndRelease(page, sessionId, { ...press, clickCount }, act);
    }
  });
  if (refused) throw new CdpError("EVALUATE_FAILED", refused);
}

/** Gives why the input was kept from the page, if it was. */
async function guarded(
  connection: CdpSender,
  sessionId: string,
  guard: "guardPress" | "guardKeys" | "guardEnter",
  act: Act,
  input: () => Promise<void>,
): Promise<string | undefined> {
  const evaluate = (expression: string) => evaluateInSession(connection, sessionId, { expression });
  await evaluate(pageActionScript(guard));
  let end: unknown;
  try {
    requireWay(act);
    await input();
  } finally {
    // It fails when the input has taken the page away.
    end = await evaluate(pageActionScript("endInput")).catch(() => {});
  }
  return readRecord(EndedInputAnswer, end)?.refusal;
}

async function pressAndRelease(
  connection: CdpSender,
  sessionId: string,
  press: Omit<Press, "clicks" | "act"> & { clickCount: number },
  act: Act,
): Promise<void> {
  const send = async (type: string, more?: Partial<Point>) => {
    const event = { type, ...press, ...more };
    const script = { expression: pageActionScript("pressByScript", event), userGesture: true };
    if ((await evaluateInSession(connection, sessionId, script).catch(() => false)) === true) return;
    // Some pages show what is to be pressed only once the pointer is there, such as a row's box in place of its number.
    const come = { type: "mouseMoved", x: press.x, y: press.y };
    if (type === "mousePressed") void connection.send("Input.dispatchMouseEvent", come, sessionId).catch(() => {});
    await sendInput(connection, "Input.dispatchMouseEvent", event, sessionId);
  };
  await send("mousePressed");
  let isSilent = false;
  const followed = pageActionScript("followed", { x: press.x, y: press.y });
  const place = await evaluateInSession(connection, sessionId, { expression: followed }).catch((error) => {
    isSilent = isTimeout(error);
  });
  // A page that hangs may have changed by the time that it gets the click.
  if (act.isHeldUp || isSilent) {
    await send("mouseReleased", OUTSIDE);
    throw new CdpError(
      "EVALUATE_FAILED",
      "the page has hung since the press, and its click was held back; some buttons act on the press already, so take a new snapshot before you click again",
    );
  }
  act.isDone = true;
  await send("mouseReleased", readRecord(PointAnswer, place));
}

function requireWay({ isHeldUp }: Act): void {
  if (isHeldUp) throw new CdpError("EVALUATE_FAILED", "a dialog has come before this");
}

/** Where a release clicks nothing. */
export const OUTSIDE = { x: -1, y: -1 };
const RELEASES: Record<string, CdpFields> = {
  mousePressed: { type: "mouseReleased", ...OUTSIDE },
  keyDown: { type: "keyUp" },
};

const isTimeout = (error: unknown) => error instanceof CdpError && error.code === "CDP_COMMAND_TIMEOUT";

/** The browser answers once the page has dealt with it, which may take longer than anybody waits. */
async function sendInput(connection: CdpSender, method: string, event: CdpFields, sessionId: string): Promise<void> {
  await connection.send(method, event, sessionId).catch((error) => {
    if (!isTimeout(error)) throw error;
    // What stays pressed counts on.
    const release = RELEASES[String(event.type)];
    if (release) void connection.send(method, { ...event, ...release }, sessionId).catch(() => {});
    const advice =
      "it may have been carried out, so don't repeat it before the page's text or a picture shows that it wasn't";
    throw new CdpError(error.code, `the page is still busy with this: ${advice}`);
  });
}

/** Replaces what the field holds. Fails when it then isn't the text, and presses no Enter. */
export async function typeInto(
  connection: CdpSender,
  sessionId: string,
  elementIndex: number,
  { text, submit, ruled, act }: { text: string; submit: boolean; ruled(script: string): string; act: Act },
): Promise<DoneInPage> {
  const evaluate = (expression: string) => evaluateInSession(connection, sessionId, { expression, userGesture: true });
  const field = PreparedFieldAnswer.parse(
    await evaluate(ruled(pageActionScript("prepareField", elementIndex, text, submit))),
  );
  requireWay(act);
  if (field.takesKeys) {
    await guarded(connection, sessionId, "guardKeys", act, () => replaceText(connection, sessionId, text));
  }
  for (const change of field.changes ?? []) {
    await evaluate(pageActionScript("selectChange", change));
    await typeOver(connection, sessionId, change, field.lineCommand);
  }
  const content = readRecord(FieldContentAnswer, await evaluate(pageActionScript("readPreparedField", field.expected)));
  const { unread } = field;
  const loss =
    unread && !content?.value?.includes(unread)
      ? `this replaced a text in which the user has written since your last look: ${JSON.stringify(unread)}; put back what they still need, or tell them`
      : undefined;
  if (!content?.isExpected) {
    const held =
      content?.value === undefined ? "something else" : JSON.stringify(content.value.slice(0, MAX_TOLD_LENGTH));
    throw new CdpError(
      "EVALUATE_FAILED",
      `elementIndex ${elementIndex} did not take the text as it is: it now holds ${held}${loss ? `; ${loss}` : ""}`,
    );
  }
  act.isDone ||= !submit;
  // A field for codes may have passed the focus on by itself, to whatever comes next.
  const enter = () => {
    act.isDone = true;
    return pressEnter(connection, sessionId);
  };
  const refused = submit && (await guarded(connection, sessionId, "guardEnter", act, enter));
  return {
    value: content.value,
    note: field.isUnchanged ? "the field held this already, so the page may have noticed no change" : loss,
    notSubmitted: refused ? `Enter was not pressed: ${refused}` : undefined,
  };
}

/** In the field that has the focus. Editors for code hold it elsewhere, and select it themselves when they hear the keys. */
async function replaceText(connection: CdpSender, sessionId: string, text: string): Promise<void> {
  const selected = pressKey(connection, sessionId, SELECT_ALL);
  if (!NUMBER.test(text)) {
    await Promise.all([selected, connection.send("Input.insertText", { text }, sessionId)]);
    return;
  }
  await selected;
  // Many pages write a price or a date in their own way after each key, and take it only so. To some, each point or comma
  // begins the decimals.
  for (const key of text.replace(GROUPING, "")) {
    // That of a digit is its own. A "$" would be the Home key.
    const windowsVirtualKeyCode = /\d/.test(key) ? key.charCodeAt(0) : KEY_NUMBERS[key];
    await pressKey(connection, sessionId, { key, windowsVirtualKeyCode }, key);
    // Some set the cursor as late as this.
    await evaluateInSession(connection, sessionId, { expression: "new Promise((done) => setTimeout(done, 10))" });
  }
}

async function pressKey(connection: CdpSender, sessionId: string, key: CdpFields, text?: string): Promise<void> {
  const pressed = sendInput(connection, "Input.dispatchKeyEvent", { type: "keyDown", ...key, text }, sessionId);
  await Promise.all([pressed, sendInput(connection, "Input.dispatchKeyEvent", { type: "keyUp", ...key }, sessionId)]);
}

/** By the browser's own commands, which every editor knows. A mere Enter would send many a message. */
async function typeOver(
  connection: CdpSender,
  sessionId: string,
  { from, to, text }: Change,
  lineCommand = "insertNewline",
): Promise<void> {
  const command = async (name: string) => {
    // Some editors break a line themselves, and only for these keys.
    const key = name === "insertLineBreak" ? { ...ENTER, modifiers: SHIFT } : { key: "Unidentified" };
    await sendInput(connection, "Input.dispatchKeyEvent", { type: "keyDown", ...key, commands: [name] }, sessionId);
    await sendInput(connection, "Input.dispatchKeyEvent", { type: "keyUp", ...key }, sessionId);
  };
  if (from < to && (text === "" || text.startsWith("\n"))) await command("deleteBackward");
  for (const [at, line] of text.split("\n").entries()) {
    if (at > 0) await command(lineCommand);
    if (line) await connection.send("Input.insertText", { text: line }, sessionId);
  }
}

async function pressEnter(connection: CdpSender, sessionId: string): Promise<void> {
  // Without its text the key makes no "keypress", and it is that which submits a form.
  await sendInput(connection, "Input.dispatchKeyEvent", { type: "keyDown", ...ENTER, text: "\r" }, sessionId);
  await sendInput(connection, "Input.dispatchKeyEvent", { type: "keyUp", ...ENTER }, sessionId);
}
