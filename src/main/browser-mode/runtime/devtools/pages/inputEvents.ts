import type { CdpConnection } from "../connection/CdpConnection.ts";
import { CdpError } from "../connection/CdpError.ts";
import { type CdpFields, readRecord } from "../connection/cdpFields.ts";
import { evaluateInSession } from "../connection/evaluateInSession.ts";
import { withPageSession } from "../targets/sessions.ts";
import {
  FieldContentAnswer,
  PointAnswer,
  PreparedFieldAnswer,
  PressedAnswer,
  pageActionScript,
  RewrittenAnswer,
  WatchedInputAnswer,
} from "./pageScripts.ts";
import type { Point, RewrittenField, WatchedInput } from "./pageScriptTerms.ts";

export type MouseButton = "left" | "middle" | "right";

const ENTER = { key: "Enter", code: "Enter", windowsVirtualKeyCode: 13 };
const MAX_TOLD_LENGTH = 500;
/** Command on a Mac, Control elsewhere: with it a link opens its new tab behind the one that the person is in. */
const OPENS_BEHIND = process.platform === "darwin" ? 4 : 2;

/** Something that the agent does in a page. A dialog may come before it. */
export interface Act {
  /** All of it is on its way to the page, which gets it even if a dialog comes first. Frames don't tell what they get. */
  isDone?: boolean;
  /** By a dialog. What is still to be sent would otherwise reach the page once that is closed. */
  isHeldUp?: boolean;
}

/** Fails, with nothing clicked, when what was aimed at has left the point or changed by the time of the press. */
export function sendClicksAtAim(
  connection: CdpConnection,
  pageId: string,
  {
    aim,
    clicks,
    act,
    ...press
  }: Point & { aim: { name: string; seenIn: string }; button: MouseButton; clicks: number; act: Act },
) {
  return withPageSession(connection, pageId, async (sessionId) => {
    const rewritten: RewrittenField[] = [];
    let changedBeside: string | undefined;
    const opensTab = pageActionScript("opensTabAt", press);
    const isBehind = await evaluateInSession(connection, sessionId, { expression: opensTab }).catch(() => false);
    const modifiers = isBehind === true ? OPENS_BEHIND : 0;
    const missed = await guard(connection, sessionId, "missesNextPress", act);
    for (let clickCount = 1; clickCount <= clicks && !act.isHeldUp; clickCount++) {
      const news = await pressAndRelease(connection, sessionId, { ...press, clickCount, modifiers }, act);
      rewritten.push(...news.rewritten);
      changedBeside ??= news.changedBeside;
      if (!(await missed()).hasMissed) continue;
      const fields = rewritten.length > 0 ? `; what you filled in is now ${JSON.stringify(rewritten)}` : "";
      throw new CdpError(
        "EVALUATE_FAILED",
        `${aim.name} moved away or changed under the pointer, and nothing was clicked; take a new ${aim.seenIn}${fields}`,
      );
    }
    rewritten.push(...(await tellRewritten(connection, sessionId, pageActionScript("noteAnswer"))));
    if (rewritten.length === 0 && !changedBeside) return undefined;
    return { ...(rewritten.length > 0 && { rewritten }), ...(changedBeside && { changedBeside }) };
  });
}

/** It fails when the input has taken the page away. */
async function tellRewritten(
  connection: CdpConnection,
  sessionId: string,
  expression = pageActionScript("tellRewritten"),
): Promise<RewrittenField[]> {
  const answer = await evaluateInSession(connection, sessionId, { expression }).catch(() => {});
  return readRecord(RewrittenAnswer, answer) ?? [];
}

/** From when it resolves, the next input is watched. Fails when a dialog has come before that. */
async function guard(
  connection: CdpConnection,
  sessionId: string,
  action: "missesNextPress" | "missesNextRelease" | "missesNextEnter",
  act: Act,
) {
  const evaluate = (expression: string) => evaluateInSession(connection, sessionId, { expression });
  // It fails when the input has taken the page away.
  const watched = evaluate(pageActionScript(action)).catch(() => {});
  const end = async () => {
    await evaluate(pageActionScript("endGuard")).catch(() => {});
    return readRecord(WatchedInputAnswer, await watched) ?? { hasMissed: false };
  };
  try {
    // Scripts run in order, but input may overtake them.
    await evaluate("0");
    requireWay(act);
    return end;
  } catch (error) {
    void end();
    throw error;
  }
}

async function pressAndRelease(
  connection: CdpConnection,
  sessionId: string,
  { modifiers, ...press }: Point & { button: MouseButton; clickCount: number; modifiers: number },
  act: Act,
) {
  const send = async (type: string, more?: Partial<Point> & { modifiers?: number }) => {
    const event = { type, ...press, ...more };
    const script = { expression: pageActionScript("pressByScript", event), userGesture: true };
    if ((await evaluateInSession(connection, sessionId, script).catch(() => false)) === true) return;
    await sendInput(connection, "Input.dispatchMouseEvent", event, sessionId);
  };
  await send("mousePressed");
  // Now the fields are left, and the page hasn't handled the click, which may send them. Both are sent at once, as the button
  // may move while it is held.
  let isSilent = false;
  const guarded = guard(connection, sessionId, "missesNextRelease", act).catch((error) => {
    isSilent = isTimeout(error);
  });
  const tellPressed = pageActionScript("tellPressed", press);
  const answer = await evaluateInSession(connection, sessionId, { expression: tellPressed }).catch(() => {});
  const { rewritten, ...place } = readRecord(PressedAnswer, answer) ?? { rewritten: [], x: press.x, y: press.y };
  const released = await guarded;
  // A page that hangs may have changed by the time that it gets the click.
  const isHeldBack = act.isHeldUp || isSilent;
  act.isDone ||= !isHeldBack;
  if (!isHeldBack) await send("mouseReleased", { ...place, modifiers });
  const { hasMissed, changedBeside } = (await released?.()) ?? {};
  if (hasMissed || isHeldBack) {
    // Whatever counts on for as long as a button is held has to learn that it no longer is. Popovers close at a release
    // outside, so it comes over the field.
    const expression = pageActionScript("pointOfFilled");
    const field = await evaluateInSession(connection, sessionId, { expression }).catch(() => {});
    await send("mouseReleased", { x: -1, y: -1, ...readRecord(PointAnswer, field) });
    const changed = rewritten.some(({ value }) => value)
      ? `what you filled in to ${JSON.stringify(rewritten)}`
      : !isSilent && "what stands beside the button";
    const reason = changed ? `the press has changed ${changed}` : "the page has hung since the press";
    throw new CdpError(
      "EVALUATE_FAILED",
      `${reason}, and its click was held back; some buttons act on the press already, so take a new snapshot before you click again`,
    );
  }
  return { rewritten, changedBeside };
}

function requireWay({ isHeldUp }: Act): void {
  if (isHeldUp) throw new CdpError("EVALUATE_FAILED", "a dialog has come before this");
}

/** By what was pressed. That of the mouse comes outside, where it clicks nothing. */
const RELEASES: Record<string, CdpFields> = {
  mousePressed: { type: "mouseReleased", x: -1, y: -1 },
  keyDown: { type: "keyUp" },
};

const isTimeout = (error: unknown) => error instanceof CdpError && error.code === "CDP_COMMAND_TIMEOUT";

/** The browser answers once the page has dealt with it, which may take longer than anybody waits. */
async function sendInput(
  connection: CdpConnection,
  method: string,
  event: CdpFields,
  sessionId: string,
): Promise<void> {
  await connection.send(method, event, sessionId).catch((error) => {
    if (!isTimeout(error)) throw error;
    // What stays pressed counts on, and a guard that still waits for the release would hold back the person's next click.
    const release = RELEASES[String(event.type)];
    if (release) void connection.send(method, { ...event, ...release }, sessionId).catch(() => {});
    const advice =
      "it may have been carried out, so don't repeat it before the page's text or a picture shows that it wasn't";
    throw new CdpError(error.code, `the page is still busy with this: ${advice}`);
  });
}

export interface InputNews extends Pick<WatchedInput, "changedBeside"> {
  /** Fields that the agent has filled in before, with what they hold by now instead. */
  rewritten?: RewrittenField[];
}

export interface TypedText extends InputNews {
  /** What the field then holds, unless that is a secret. */
  value?: string;
  note?: string;
  /** Why no Enter was pressed, though it was asked for. */
  notSubmitted?: string;
}

/** Replaces what the field holds. Fails when it then isn't the text, and presses no Enter. */
export function typeInto(
  connection: CdpConnection,
  pageId: string,
  elementIndex: number,
  { text, submit, guarded, act }: { text: string; submit: boolean; guarded(script: string): string; act: Act },
): Promise<TypedText> {
  return withPageSession(connection, pageId, async (sessionId) => {
    const evaluate = (expression: string) =>
      evaluateInSession(connection, sessionId, { expression, userGesture: true });
    const field = PreparedFieldAnswer.parse(
      await evaluate(guarded(pageActionScript("prepareField", elementIndex, text, submit))),
    );
    if ("takesFile" in field) throw fileNeeded(elementIndex);
    requireWay(act);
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
        `elementIndex ${elementIndex} did not take the text as it is: it now holds ${held}`,
      );
    }
    if (!submit) act.isDone = true;
    const rewritten = await tellRewritten(connection, sessionId);
    let entered: WatchedInput | undefined;
    if (submit) {
      // A field for codes may have passed the focus on by itself, to whatever comes next.
      const missed = await guard(connection, sessionId, "missesNextEnter", act);
      act.isDone = true;
      await pressEnter(connection, sessionId);
      entered = await missed();
      if (!entered.hasMissed)
        rewritten.push(...(await tellRewritten(connection, sessionId, pageActionScript("noteAnswer"))));
    }
    const { hasMissed, changedBeside = field.changedBeside } = entered ?? {};
    return {
      ...(content.value !== undefined && { value: content.value }),
      ...(field.isUnchanged && { note: "the field held this already, so the page may have noticed no change" }),
      ...(rewritten.length > 0 && { rewritten }),
      ...(changedBeside && { changedBeside }),
      ...(hasMissed && { notSubmitted: "the focus or what stands beside it has gone on, so Enter was not pressed" }),
    };
  });
}

async function pressEnter(connection: CdpConnection, sessionId: string): Promise<void> {
  // Without its text the key makes no "keypress", and it is that which submits a form.
  await sendInput(connection, "Input.dispatchKeyEvent", { type: "keyDown", ...ENTER, text: "\r" }, sessionId);
  await sendInput(connection, "Input.dispatchKeyEvent", { type: "keyUp", ...ENTER }, sessionId);
}

export function fileNeeded(elementIndex: number): CdpError {
  return new CdpError("FILE_NEEDED", `elementIndex ${elementIndex} takes a file, which only the user can choose`);
}
