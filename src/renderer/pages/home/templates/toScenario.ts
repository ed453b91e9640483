/*
 * Turns a template's row into a scenario. The row knows its fields only by id, so their mapped
 * form and order come from the table passed in, and the prompt and those fields together decide
 * whether the scenario is ready.
 */
import type { Scenario, ScenarioField } from "./catalogRecords.ts";
import { findUnboundToken } from "./promptTokens.ts";
import { categoryOfDomain, categoryTone } from "./scenarioCategories.ts";
import type { ScenarioRecord } from "./toScenarioTables.ts";

/** The mapped rows of the field table by id, each with its place in its form. */
export type TableFields = ReadonlyMap<string, { field: ScenarioField; order?: number | null }>;

const COVER_FOLDER = "/static/home/scenario-covers/v20260929";

/**
 * Keyed by title: a listed template that is retitled falls back to its record id, so its
 * scenario's id changes.
 */
const SCENARIO_SLUGS = new Map([
  ["从零找爆品", "best-seller-discovery"],
  ["产品机会验证", "product-opportunity-validation"],
  ["细分市场挖掘", "niche-market-discovery"],
  ["上升趋势找品", "rising-trend-discovery"],
  ["关键词找机会", "keyword-opportunity-discovery"],
  ["周边机会拓展", "adjacent-opportunity-discovery"],
  ["广告账户每日报告", "ads-account-daily-report"],
]);

/** Without a `coverOrigin` the cover has no image. */
export function toScenario(record: ScenarioRecord, tableFields: TableFields, coverOrigin?: string): Scenario {
  const categoryId = categoryOfDomain(record.所属领域[0]?.id);
  const promptTemplate = record.推荐提示词?.trim() ?? "";
  // Fields without an order go last and, as the sort is stable, keep the row's sequence: orders 3,
  // none, 1 become 1, 3, none.
  const orderOf = (id: string) => tableFields.get(id)?.order ?? Number.MAX_SAFE_INTEGER;
  const fieldIds = record.提示词参数字段.map(({ id }) => id).sort((a, b) => orderOf(a) - orderOf(b));
  // An unknown id adds no field here but stays in `fieldIds`, so it isn't hidden from
  // validateScenarioCatalog.
  const fields = fieldIds.flatMap((id) => tableFields.get(id)?.field ?? []);
  const isReady = promptTemplate !== "" && findUnboundToken(promptTemplate, fields) === undefined;
  return {
    id: SCENARIO_SLUGS.get(record.场景标题) ?? record.record_id,
    title: record.场景标题,
    description: record.场景描述,
    categoryId,
    cover: {
      alt: `${record.场景标题}封面`,
      imageUrl: coverOrigin && `${coverOrigin}${COVER_FOLDER}/${record.record_id}.png`,
      tone: categoryTone(categoryId),
    },
    promptTemplate,
    fieldIds,
    isFeatured: record.是否精选,
    availability: isReady ? "ready" : "comingSoon",
  };
}
