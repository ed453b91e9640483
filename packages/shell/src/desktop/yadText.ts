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

export const ITEM_SEPARATOR = "\x1e";
export const FIELD_SEPARATOR = "\x1f";

/** yad refuses arguments that its locale can't spell, so it needs one with UTF-8, whatever the user's is. */
export function yadEnvironment(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const language = env.LANGUAGE || env.LC_ALL || env.LC_MESSAGES || env.LANG;
  return { ...env, LC_ALL: "C.UTF-8", LANGUAGE: language, ...(env.DISPLAY && { GDK_BACKEND: "x11" }) };
}
