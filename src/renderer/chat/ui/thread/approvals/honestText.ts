import en from "#resources/i18n/more/en/approvals.json";
import zhCN from "#resources/i18n/more/zh-CN/approvals.json";
import type { TextKey, TextLookup } from "#shared/i18n/textLookup.ts";

export const previewTexts = { en, "zh-CN": zhCN };

/** They change how a text reads, or end a line, and show nothing themselves. The joiners of emoji and Persian words stay. */
const HIDDEN_MARKS = /(?![\n\t\u200c\u200d])[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\u2800\u3164]/gu;
const EMPTY_LINES = /\n(?:[^\S\n]*\n){2,}/g;
/** More than any indentation. */
const BLANKS = /[^\S\n]{40,}/g;

/** Marks for right-to-left text, for one, show a command in another order than it runs. */
export function showHiddenMarks(text: string): string {
  return text
    .replace(/\r\n/g, "\n")
    .replace(HIDDEN_MARKS, (mark) => `‹U+${(mark.codePointAt(0) ?? 0).toString(16).toUpperCase().padStart(4, "0")}›`);
}

/** A value as whoever allows it must read it: nothing hides in it, or behind a stretch of nothing. */
export function honestText(text: string, t: TextLookup<TextKey<typeof previewTexts>>): string {
  return showHiddenMarks(text)
    .replace(EMPTY_LINES, (gap) => `\n${t("emptyLines", { count: gap.split("\n").length - 2 })}\n`)
    .replace(BLANKS, ({ length }) => ` ${t("blanks", { count: length })} `);
}
