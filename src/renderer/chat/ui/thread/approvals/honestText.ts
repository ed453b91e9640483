import en from "#resources/i18n/more/en/approvals.json";
import zhCN from "#resources/i18n/more/zh-CN/approvals.json";
import type { TextKey, TextLookup } from "#shared/i18n/textLookup.ts";

export const previewTexts = { en, "zh-CN": zhCN };

/** They change how a text reads, or end a line, and show nothing themselves. */
const HIDDEN_MARK = String.raw`(?![\n\t])[\p{Cc}\p{Cf}\p{DI}\p{Zl}\p{Zp}\u2800]`;
/** One behind an emoji, or a Persian or Indic letter, forms or joins it. Elsewhere it could only carry a message. */
const FORMING = String.raw`(?<=(?![\p{DI}\p{Ideo}])[\p{Emoji}\p{Lo}\p{M}])(?:\uFE0F?\u200D|[\uFE0E\uFE0F\u200C])`;
const MARKS = new RegExp(`(${FORMING})|${HIDDEN_MARK}`, "gu");
/** Whatever leaves an empty place, or none, counts alike: mixed, they hide as much as each alone. */
const BLANK = String.raw`(?!\n)[\s\p{Cc}\p{Cf}\p{DI}\u2800]`;
/** More than a script has between its functions. */
const EMPTY_LINES = new RegExp(`\\n(?:(?:${BLANK})*\\n){3,}`, "gu");
/** More than any indentation. */
const BLANKS = new RegExp(`(?:${BLANK}){40,}`, "gu");

/** Marks for right-to-left text, for one, show a command in another order than it runs. */
export function showHiddenMarks(text: string): string {
  return text
    .replace(/\r\n/g, "\n")
    .replace(
      MARKS,
      (mark, forming) => forming ?? `‹U+${(mark.codePointAt(0) ?? 0).toString(16).toUpperCase().padStart(4, "0")}›`,
    );
}

/** A value as whoever allows it must read it: nothing hides in it, or behind a stretch of nothing. */
export function honestText(text: string, t: TextLookup<TextKey<typeof previewTexts>>): string {
  const folded = text
    .replace(/\r\n/g, "\n")
    .replace(EMPTY_LINES, (gap) => `\n${t("emptyLines", { count: gap.split("\n").length - 2 })}\n`)
    .replace(BLANKS, (gap) => ` ${t("blanks", { count: [...gap].length })} `);
  return showHiddenMarks(folded);
}
