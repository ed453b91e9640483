import type { Scenario, ScenarioField } from "./catalogRecords.ts";
import type { CatalogFile, ScenarioFieldRecord, TemplateFile } from "./templateFileRecords.ts";

/** The contents of resources/task-templates. */
export interface TemplateFiles {
  catalog: CatalogFile;
  /** By path. */
  templates: Record<string, TemplateFile>;
}

export interface ScenarioTables {
  table: { version: string; fields: ScenarioFieldRecord[]; scenarios: ScenarioRecord[] };
  mediaSet: MediaTemplateSet;
}

export type ScenarioRecord = Omit<TemplateFile, "提示词参数字段" | "media"> & { 提示词参数字段: { id: string }[] };

/** Prompts and fields of the image and video templates, which replace those of the table. */
export interface MediaTemplateSet {
  source: CatalogFile["mediaSource"];
  fields: ScenarioField[];
  scenarios: Pick<Scenario, "id" | "isFeatured" | "promptTemplate" | "fieldIds">[];
}

/** Lays the files out as rows that refer to each other by id, in the order of their paths. */
export function toScenarioTables({ catalog, templates }: TemplateFiles): ScenarioTables {
  const files = Object.entries(templates)
    .sort(([a], [b]) => a.localeCompare(b, "en", { numeric: true }))
    .map(([, file]) => file);
  return {
    table: {
      version: catalog.version,
      fields: [...files.flatMap((file) => file.提示词参数字段), ...catalog.spareFields],
      scenarios: files.map(toScenarioRecord),
    },
    mediaSet: {
      source: catalog.mediaSource,
      fields: files.flatMap((file) => file.media?.fields ?? []),
      scenarios: files.flatMap(toMediaScenarios),
    },
  };
}

function toScenarioRecord({ media: _media, ...columns }: TemplateFile): ScenarioRecord {
  return { ...columns, 提示词参数字段: columns.提示词参数字段.map((field) => ({ id: field.record_id })) };
}

function toMediaScenarios({ record_id, media }: TemplateFile): MediaTemplateSet["scenarios"] {
  if (!media) return [];
  const { fields, ...rest } = media;
  return [{ id: record_id, ...rest, fieldIds: fields.map((field) => field.id) }];
}
