/*
 * Turns the entries of the generic form into the prompt, or into the message for the first
 * problem. The fields are gone through in passes: custom texts that are too long, then custom
 * options without a text, then required values while the token map is built. The template is
 * filled only after all of these, so a half-checked prompt never gets out.
 */
import type { ScenarioField } from "../templates/catalogRecords.ts";
import { bindingNames } from "../templates/promptTokens.ts";
import { askForCustomText, entryOf, type FieldEntries, type FieldEntry, hasCustomOption } from "./FieldEntry.ts";
import {
  asList,
  asText,
  checkCustomTextLength,
  type FieldValue,
  isEmptyFieldValue,
  NOT_PROVIDED,
} from "./fieldValues.ts";
import { fillPromptTokens } from "./fillPromptTokens.ts";

/** The prompt, or the first thing that keeps the form from giving it. */
export function fillGenericPrompt(
  template: string,
  fields: readonly ScenarioField[],
  entries: FieldEntries,
): { text: string } | { error: string } {
  for (const field of fields) {
    const error = checkCustomTextLength(customOptionText(field, entryOf(field, entries)), field.label);
    if (error) return { error };
  }
  const lacking = fields.find((field) => lacksCustomText(field, entryOf(field, entries)));
  if (lacking) return { error: askForCustomText(lacking) };

  const tokens = new Map<string, FieldValue>();
  for (const field of fields) {
    const value = promptValueOf(field, entryOf(field, entries));
    const isEmpty = isEmptyFieldValue(value);
    if (isEmpty && field.required) return { error: "请完善必填信息后，再填入对话" };
    // A field can be bound to several names, and each gets the same value. An empty optional field
    // gives 未提供, because an empty text would leave the token standing in the prompt.
    for (const name of bindingNames(field)) tokens.set(name, isEmpty ? NOT_PROVIDED : value);
  }
  return { text: fillPromptTokens(template, tokens).text };
}

function customOptionText(field: ScenarioField, { value, customText = "" }: FieldEntry): string {
  // The empty text passes the length check, so fields without a custom option, or with dates for
  // it, are left alone.
  if (!field.customOptionValue || field.customInput === "dateRange") return "";
  // There the typed text is the value itself.
  if (field.type === "typedReference") return asText(value);
  return hasCustomOption(field, value) ? customText : "";
}

function lacksCustomText(field: ScenarioField, { value, customText }: FieldEntry): boolean {
  return hasCustomOption(field, value) && isEmptyFieldValue(customText);
}

/**
 * Swaps the custom option for its text and keeps the order: 美国 and 其他 with the text 墨西哥 give 美国
 * and 墨西哥. When that option isn't chosen, the promptValue goes in, or the value if there is none.
 */
function promptValueOf(field: ScenarioField, { value, promptValue = value, customText = "" }: FieldEntry): FieldValue {
  if (!hasCustomOption(field, value)) return promptValue;
  return asList(value).map((choice) => (choice === field.customOptionValue ? customText : choice));
}
