import type { MediaFieldSettings } from "./templateFileRecords.ts";

/** The task templates of the home page. The records call a template a scenario. */
export interface ScenarioCatalog {
  /** Seeds the featured order, so new data also reshuffle every day's gallery. */
  readonly version: string;
  readonly categories: readonly ScenarioCategory[];
  readonly fields: readonly ScenarioField[];
  readonly scenarios: readonly Scenario[];
}

export interface ScenarioCategory {
  id: string;
  label: string;
  icon: string;
}

export interface Scenario {
  id: string;
  title: string;
  description: string;
  categoryId: string;
  cover: { alt: string; imageUrl?: string; tone: ScenarioCoverTone };
  /** Text with {{token}} placeholders; empty while the template has none. */
  promptTemplate: string;
  /** In form order. */
  fieldIds: readonly string[];
  isFeatured: boolean;
  availability: "ready" | "comingSoon";
}

export type ScenarioCoverTone = "warm" | "cool" | "neutral";

export interface ScenarioField {
  id: string;
  /** The token that this field fills. */
  templateKey: string;
  /** Further tokens that it fills. */
  promptAliases?: readonly string[];
  label: string;
  type: ScenarioFieldType;
  required?: boolean;
  placeholder?: string;
  /** Only media fields give a list: a table field's default is one text, even for a multiple choice. */
  defaultValue?: string | readonly string[];
  /** The option that opens a free entry of the kind `customInput`. */
  customOptionValue?: string;
  customInput?: "text" | "dateRange";
  options?: readonly ScenarioFieldOption[];
  dataSource?: FieldDataSource;
  media?: MediaFieldSettings;
}

export type ScenarioFieldType =
  | "text"
  | "textarea"
  | "singleSelect"
  | "multiSelect"
  | "typedReference"
  | "date"
  | "dateRange"
  | "image"
  | "file"
  | "number";

export interface ScenarioFieldOption {
  label: string;
  value: string;
}

/** Choices that the form fetches when it opens. */
export interface FieldDataSource {
  kind: "api";
  resolver: "adsAccounts" | "storeAccounts" | "adCampaigns";
  /** The template key of the field whose value the source needs. */
  dependsOn?: string;
}

/** One chosen file; the value of an "image" or "file" field is a list of these. */
export interface MediaFileValue {
  name: string;
  path: string;
  size: number;
  previewUrl?: string;
}
