import { translate } from "../../../i18n/i18n.ts";

/** A list for a multiple choice. */
export type FieldValue = string | readonly string[];

/** What a prompt says of a field that was left empty. */
export const NOT_PROVIDED = "未提供";
const MAX_CUSTOM_TEXT_LENGTH = 50;

export function isEmptyFieldValue(value: FieldValue | undefined): boolean {
  return typeof value === "string" ? value.trim() === "" : !value?.length;
}

export function asList(value: FieldValue | undefined): string[] {
  return typeof value === "string" ? [value].filter(Boolean) : [...(value ?? [])];
}

export function asText(value: FieldValue | undefined): string {
  return asList(value).join("、");
}

/** The message for a text that is too long. */
export function checkCustomTextLength(text: string, label: string): string | undefined {
  if (text.length <= MAX_CUSTOM_TEXT_LENGTH) return undefined;
  return translate("mediaTextTooLong", { field: label, count: MAX_CUSTOM_TEXT_LENGTH });
}
