import { type KeyboardEvent, useRef } from "react";
import { optionText, type SelectOption } from "./SelectOption.ts";

const PAUSE_MS = 750;

/** Finds the option that begins with the letters just typed; the same letter again goes on to the next one. */
export function useTypeToFind() {
  const typed = useRef({ text: "", at: 0 });

  return (event: KeyboardEvent, options: readonly SelectOption[], current: SelectOption | undefined) => {
    const earlier = event.timeStamp - typed.current.at < PAUSE_MS ? typed.current.text : "";
    const letter = event.key.toLowerCase();
    const isLetter = letter.length === 1 && !event.ctrlKey && !event.metaKey && !event.altKey;
    if (!isLetter || (letter === " " && earlier === "")) return undefined;

    const text = earlier === letter ? letter : earlier + letter;
    typed.current = { text, at: event.timeStamp };
    const start = current ? options.indexOf(current) + (text === letter ? 1 : 0) : 0;
    return [...options.slice(start), ...options.slice(0, start)].find((option) =>
      optionText(option).toLowerCase().startsWith(text),
    );
  };
}
