import type { PageReading } from "./readPage.page.ts";

interface Clock {
  /** NaN where none stands. */
  seconds: number;
  /** Several for one in parts, such as "13", ":" and "45". */
  places: string[];
  /** What else the same text says. */
  rest: string;
}

export function clockAt(place: string, texts: PageReading["texts"]): Clock {
  const isPart = (index: number) => /^[\d:]+$/.test(texts[index]?.[1] ?? "");
  let from = texts.findIndex(([it]) => it === place);
  let to = from + 1;
  while (isPart(from) && isPart(from - 1)) from--;
  while (isPart(from) && isPart(to)) to++;
  const parts = texts.slice(Math.max(0, from), to);
  const text = parts.map(([, it]) => it).join("");
  const [clock = ""] = /\d+(?::\d\d)+/.exec(text) ?? [];
  const seconds = clock.split(":").reduce((sum, it) => sum * 60 + Number.parseInt(it, 10), 0);
  return { seconds, places: parts.map(([it]) => it), rest: text.replace(clock, "") };
}
