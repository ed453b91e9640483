/*
 * Turns the field names of a query into the grid's column definitions, with readable headers and
 * display texts for missing, boolean and nested values.
 */
import type { ColDef } from "ag-grid-community";
import type { LooseRecord } from "#shared/looseRecords.ts";

const adMetricHeaderLabels = new Map([
  ["marketplace", "站点"],
  ["campaign_name", "广告活动"],
  ["campaign_ad_cost", "广告花费"],
  ["campaign_ad_sales", "广告销售额"],
  ["campaign_ad_orders", "广告订单"],
  ["campaign_ad_clicks", "广告点击"],
  ["campaign_ad_cpc", "平均 CPC"],
  ["campaign_ad_cpa", "平均 CPA"],
  ["campaign_ad_acos", "ACOS"],
  ["campaign_ad_roas", "ROAS"],
]);

export function queryColumns(fields: string[]): ColDef<LooseRecord>[] {
  // A field without a label is headed by what follows its last dot: t.order_count becomes "order
  // count". With no dot, lastIndexOf gives -1, the slice starts at 0 and the whole name stays.
  return fields.map((field, index) => ({
    field,
    headerName: adMetricHeaderLabels.get(field) ?? field.slice(field.lastIndexOf(".") + 1).replaceAll("_", " "),
    minWidth: 144,
    initialFlex: index === 0 ? 1.4 : 1,
    initialPinned: index === 0 ? "left" : undefined,
    filter: true,
    // Left to itself, the grid would judge a whole column by its first row.
    cellDataType: false,
    // For display only: the export is told below not to use it, so a missing value isn't exported
    // as a dash.
    valueFormatter: ({ value }) => cellDisplay(value),
    useValueFormatterForExport: false,
  }));
}

function cellDisplay(value: unknown): string {
  if (value === undefined || value === null) return "—";
  if (typeof value === "boolean") return value ? "是" : "否";
  return typeof value === "object" ? "[复杂数据]" : String(value);
}
