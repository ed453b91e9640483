export const ITEM_SEPARATOR = "\x1e";
export const FIELD_SEPARATOR = "\x1f";

const COLUMNS = 72;
/** More lines, such as those of a stack, would push the buttons off the screen. */
const MOST_LINES = 24;
/** A word of at most a line's length or one wide character, with the punctuation and spaces behind it. */
const UNBREAKABLE = /(?:[!-\u2e7f]{1,72}|.)[，。、；：！？）”]? */gu;

/** A text for yad's command line, where it reads backslashes as escapes and no argument can hold NUL. */
export function yadText(text: string): string {
  return text.replaceAll("\0", "").replaceAll("\\", "\\\\");
}

/** Control characters separate yad's commands, items and fields, so no text from outside may bring one. */
export function oneLine(text: string): string {
  return text.replace(/\p{Cc}+/gu, " ");
}

/** A label of a button or menu item, in which a single underscore would mark a shortcut key. */
export function yadLabel(label: string): string {
  return oneLine(label).replaceAll("_", "__");
}

/** Breaks a text into lines, since yad lets a box grow as wide as the screen, and cuts what would be too tall. */
export function fitToBox(text: string): string {
  const lines = text
    .slice(0, COLUMNS * MOST_LINES * 2)
    .split("\n")
    .flatMap(wrap);
  return lines.length > MOST_LINES ? `${lines.slice(0, MOST_LINES).join("\n")}…` : lines.join("\n");
}

function wrap(paragraph: string): string[] {
  const lines: string[] = [];
  let line = "";
  for (const piece of paragraph.match(UNBREAKABLE) ?? []) {
    if (line && columnsOf(line + piece.trimEnd()) > COLUMNS) {
      lines.push(line.trimEnd());
      line = "";
    }
    line += piece;
  }
  return [...lines, line];
}

function columnsOf(text: string): number {
  return text.replace(/[\u2e80-\u{10ffff}]/gu, "..").length;
}

/**
 * yad refuses arguments that its locale can't spell, so it is told their encoding. Its tray icon needs X11. On buttons for
 * which the desktop's theme has no icon it shows its own, a green flask, unless `dataDir` has an empty one.
 */
export function yadEnvironment(env: NodeJS.ProcessEnv, dataDir?: string): NodeJS.ProcessEnv {
  return {
    ...env,
    CHARSET: "UTF-8",
    ...(env.DISPLAY && { GDK_BACKEND: "x11" }),
    ...(dataDir && { XDG_DATA_DIRS: `${env.XDG_DATA_DIRS || "/usr/local/share:/usr/share"}:${dataDir}` }),
  };
}
