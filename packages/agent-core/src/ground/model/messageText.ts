import type { ChatMessage } from "@korvane/protocol";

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

export const firstWordOf = (text: string) => /^\s*([a-z]+)\b/i.exec(text)?.[1]?.toLowerCase() ?? "";
