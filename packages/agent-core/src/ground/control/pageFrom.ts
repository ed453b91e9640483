import type { ControlPage, ControlPaging } from "@korvane/protocol";

/** For a list that is short enough to be read whole. */
export function pageFrom<Item>(matches: Item[], { page, pageSize }: ControlPaging): ControlPage<Item> {
  return { items: matches.slice((page - 1) * pageSize, page * pageSize), page, pageSize, total: matches.length };
}

/** In any letter case. Without a keyword everything matches. */
export function holdsKeyword(keyword: string | undefined, ...texts: (string | null | undefined)[]): boolean {
  return !keyword || texts.some((text) => text?.toLowerCase().includes(keyword.toLowerCase()));
}
