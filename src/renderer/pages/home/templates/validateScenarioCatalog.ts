/*
 * Guards a built catalog: it goes through unchanged, or the first broken scenario stops it with an
 * error that names the scenario and the field or token.
 */
import type { ScenarioCatalog } from "./catalogRecords.ts";
import { findUnboundToken } from "./promptTokens.ts";

export class ScenarioCatalogError extends Error {
  override readonly name = "ScenarioCatalogError";
  readonly code = "SCENARIO_CATALOG_INVALID";
}

/** Returns the catalog when every template's fields exist and fill all tokens of a ready one; else throws. */
export function validateScenarioCatalog(catalog: ScenarioCatalog): ScenarioCatalog {
  const fieldsById = new Map(catalog.fields.map((field) => [field.id, field]));
  for (const { id, fieldIds, promptTemplate, availability } of catalog.scenarios) {
    const fields = fieldIds.map((fieldId) => {
      const field = fieldsById.get(fieldId);
      if (!field) throw new ScenarioCatalogError(`场景 “${id}” 引用了不存在的字段 “${fieldId}”`);
      return field;
    });
    // Checked only once all the scenario's fields are found. One that is coming soon may have
    // tokens without a field.
    const token = availability === "ready" ? findUnboundToken(promptTemplate, fields) : undefined;
    if (token !== undefined) throw new ScenarioCatalogError(`场景 “${id}” 未找到变量 “${token}” 的字段绑定`);
  }
  return catalog;
}
