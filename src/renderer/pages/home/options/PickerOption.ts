import type { LooseRecord } from "#shared/looseRecords.ts";

export interface PickerOption {
  /** An id, which nobody is shown. */
  value: string;
  /** Also what the prompt says. */
  label: string;
  campaignType?: string;
}

export interface PickerOptionGroup {
  label: string;
  options: PickerOption[];
}

/** The first text or number under these keys that isn't blank, as trimmed text. */
export function recordText(record: LooseRecord, ...keys: string[]): string | undefined {
  return keys
    .map((key) => record[key])
    .map((value) => (typeof value === "string" || typeof value === "number" ? String(value).trim() : ""))
    .find(Boolean);
}

/** A value that comes again keeps its first place, and takes its last data. */
export function onePerValue<Option extends PickerOption>(options: Option[]): Option[] {
  return [...new Map(options.map((option) => [option.value, option])).values()];
}
