import type { FieldValue } from "../form/fieldValues.ts";
import { asList } from "../form/fieldValues.ts";
import type { MediaFileValue, ScenarioField } from "../templates/catalogRecords.ts";

/** What was entered into the media form. What isn't there has its default. */
export interface MediaEntries {
  /** These three by field id. */
  values: Readonly<Record<string, FieldValue>>;
  customTexts: Readonly<Record<string, string>>;
  files: Readonly<Record<string, readonly MediaFileValue[]>>;
  /** By image type. */
  counts: Readonly<Record<string, number>>;
  referenceMode: "link" | "upload";
}

/** A template's fields with what was entered. */
export interface MediaForm extends MediaEntries {
  fields: readonly ScenarioField[];
}

export const NO_ENTRIES: MediaEntries = { values: {}, customTexts: {}, files: {}, counts: {}, referenceMode: "link" };

/** Never shown: its default is every type's. */
export const COUNT_FIELD_KEY = "图片类型数量";

export function heldValue({ values }: MediaForm, field: ScenarioField): FieldValue {
  return values[field.id] ?? field.defaultValue ?? "";
}

export function countOf({ counts, fields }: MediaForm, type: string): number {
  return counts[type] ?? Number(fields.find(({ templateKey }) => templateKey === COUNT_FIELD_KEY)?.defaultValue ?? 1);
}

/** A video that was chosen before the user went back to a link is kept, but doesn't count. */
export function filesOf({ files, referenceMode }: MediaForm, field: ScenarioField): readonly MediaFileValue[] {
  return isVideoReference(field) && referenceMode === "link" ? [] : (files[field.id] ?? []);
}

/** In the order in which they were chosen. */
export function chosenImageTypes(form: MediaForm): string[] {
  const field = form.fields.find(({ media }) => media?.control === "imageTypes");
  return field ? asList(heldValue(form, field)) : [];
}

export function visibleMediaFields(form: MediaForm): ScenarioField[] {
  const types = chosenImageTypes(form);
  return form.fields.filter(({ media }) => !media?.visibleWhen || types.includes(media.visibleWhen));
}

export const isVideoReference = ({ media }: ScenarioField) => media?.control === "videoReference";

export const durationRange = ({ media }: ScenarioField) => ({ min: media?.min ?? 5, max: media?.max ?? 30 });

/** What is checked, and said in the prompt: the names of files, the text of a custom option, else the value. */
export function formValue(form: MediaForm, field: ScenarioField): FieldValue {
  const takesFiles = isVideoReference(field) ? form.referenceMode === "upload" : field.media?.upload !== undefined;
  if (takesFiles) return filesOf(form, field).map(({ name }) => name);
  const value = heldValue(form, field);
  return value === field.customOptionValue ? (form.customTexts[field.id] ?? "").trim() : value;
}
