import { type ChatMessage, TIMES_SIGN } from "@korvane/protocol";

export function textOf(message: ChatMessage | undefined): string {
  return message?.parts.reduce((text, part) => (part.type === "text" ? text + part.text : text), "") ?? "";
}

/** The start of a text on one line, never cut inside a character. */
export function startOf(text: string, length: number): string {
  const characters = [
    ...text
      .trim()
      .slice(0, length * 4)
      .replace(/\s+/g, " "),
  ];
  return characters.length > length ? `${characters.slice(0, length).join("").trimEnd()}…` : characters.join("");
}

/**
 * The start of a Markdown text without its marks, for a place that shows plain text. A line may begin with a day: numbers
 * stay.
 */
export function plainStartOf(markdown: string, length: number): string {
  const plain = markdown
    .slice(0, length * 20)
    .replace(TIMES_SIGN, "\\*")
    .replace(/^ *(```.*|[-|:* ]{3,}$|#{1,6} |(> ?)+|[-*+] (\[[ x]\] )?)/gm, "")
    .replace(/!?\[([^[\]]*)\]\([^()]*\)/g, "$1")
    .replace(/(?<!\\)(\*{1,3}|~~|`)(?=\S)(.+?)(?<!\\)\1/g, "$2")
    .replace(/(?<![\w\\])(_{1,2})(?=\S)(.+?)\1(?!\w)/g, "$2")
    .replace(/<\/?proposed_plan>|<br *\/?>|(?<!\\)\|/g, " ")
    .replace(/\\([^\w\s])/g, "$1");
  return startOf(plain, length);
}

/** For a text between quotation marks, which it can't end: it may be a page's. "»" stays, as the arrow in "Next »". */
export const quotable = (text: string) => text.replace(/(?![«»‹›])\p{Quotation_Mark}/gu, "'");

export const firstWordOf = (text: string) => /^\s*([a-z]+)\b/i.exec(text)?.[1]?.toLowerCase() ?? "";
