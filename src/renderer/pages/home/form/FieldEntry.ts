import { isEqual } from "es-toolkit";
import type { ScenarioField } from "../templates/catalogRecords.ts";
import { bindingNames } from "../templates/promptTokens.ts";
import { asList, type FieldValue } from "./fieldValues.ts";

/** What was entered into one field of the generic form. */
export interface FieldEntry {
  /** What the control holds, and a dependent field is loaded for: an account's id, not its name. */
  value: FieldValue;
  /** Goes into the prompt in place of the value. */
  promptValue?: FieldValue;
  /** The text or the dates that stand for the custom option. */
  customText?: string;
}

export interface FieldControlProps {
  /** Its label points to it. */
  id: string;
  field: ScenarioField;
  entry: FieldEntry;
  onChange(entry: FieldEntry): void;
}

/** By field id. A field that isn't there has its default. */
export type FieldEntries = Readonly<Record<string, FieldEntry>>;

export function entryOf(field: ScenarioField, entries: FieldEntries): FieldEntry {
  return entries[field.id] ?? { value: field.defaultValue ?? "" };
}

/** A store or a campaign doesn't outlive the choice that it was picked for. */
export function withEntry(
  entries: FieldEntries,
  fields: readonly ScenarioField[],
  field: ScenarioField,
  entry: FieldEntry,
): FieldEntries {
  const isSameChoice = isEqual(entryOf(field, entries).value, entry.value);
  const dependents = isSameChoice ? [] : fields.filter((other) => dependsOn(other, field));
  return { ...entries, ...Object.fromEntries(dependents.map(({ id }) => [id, { value: "" }])), [field.id]: entry };
}

export function dependencyOf(field: ScenarioField, fields: readonly ScenarioField[], entries: FieldEntries) {
  const source = fields.find((other) => dependsOn(field, other));
  const value = source && entryOf(source, entries).value;
  return typeof value === "string" && value.trim() ? value : undefined;
}

export function hasCustomOption({ customOptionValue }: ScenarioField, value: FieldValue): boolean {
  return customOptionValue !== undefined && asList(value).includes(customOptionValue);
}

/** Asks for the custom option's own text: in its input, and as the error when it is missing. */
export const askForCustomText = ({ customOptionValue, label }: ScenarioField) => `请输入${customOptionValue}${label}`;

function dependsOn(field: ScenarioField, source: ScenarioField): boolean {
  return field.dataSource?.dependsOn === bindingNames(source)[0];
}
