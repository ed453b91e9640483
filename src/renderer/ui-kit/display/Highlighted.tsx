import { escapeRegExp } from "es-toolkit";

/** The text, with a mark wherever it holds the keyword, in either case. */
export function Highlighted({ text, keyword }: { text: string; keyword: string }) {
  if (!keyword) return text;
  return text.split(new RegExp(`(${escapeRegExp(keyword)})`, "i")).map((piece, place) =>
    place % 2 === 0 ? (
      piece
    ) : (
      // biome-ignore lint/suspicious/noArrayIndexKey: the pieces of one text have only their place
      <mark key={place} className="rounded-sm bg-primary-tint text-primary">
        {piece}
      </mark>
    ),
  );
}
