/*
 * Builds rows and tables for tests from defaults that satisfy the record types, so a test names
 * only the columns it is about. The caller's values are spread last and win.
 */
import type { ScenarioFieldRecord } from "./templateFileRecords.ts";
import type { MediaTemplateSet, ScenarioRecord, ScenarioTables } from "./toScenarioTables.ts";

export function makeFieldRecord(columns: Partial<ScenarioFieldRecord>): ScenarioFieldRecord {
  return { record_id: "recField", 控件类型: ["下拉单选"], 数据源类型: [], 是否必填: false, ...columns };
}

export function makeScenarioRecord(columns: Partial<ScenarioRecord>): ScenarioRecord {
  const card = { 场景标题: "标题", 场景描述: "描述", 所属领域: [], 是否精选: false };
  return { record_id: "recScenario", 场景序号: 1, ...card, 提示词参数字段: [], ...columns };
}

export function makeTables(
  table: Partial<ScenarioTables["table"]>,
  mediaSet: Partial<MediaTemplateSet> = {},
): ScenarioTables {
  // Spread one level deep: a given `source` replaces the default one whole, not key by key.
  return {
    table: { version: "1", fields: [], scenarios: [], ...table },
    mediaSet: { source: { baseUrl: "", documentUrl: "", fetchedAt: "2" }, fields: [], scenarios: [], ...mediaSet },
  };
}
