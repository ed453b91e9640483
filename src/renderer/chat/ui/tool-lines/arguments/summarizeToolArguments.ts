import { isPlainObject } from "@korvane/protocol";
import { asRecord } from "#shared/looseRecords.ts";
import type { ToolArguments } from "../../../runtime/tools/toolArguments.ts";
import { LIST_SEPARATOR } from "./summarizers.ts";

/** Labels in the order of their interest, each with the keys that may hold its value. */
const ARGUMENT_LABELS: Record<string, string[]> = {
  广告活动: ["campaignName", "campaignId", "campaigns"],
  广告组: ["adGroupName", "adGroupId", "adGroups"],
  ASIN: ["asin", "asins", "asinList", "asINList", "asinSet", "my_asin"],
  商品编码: ["codes", "code", "productCode", "productCodes"],
  关键词: ["keyword", "keywords", "keywordText", "searchKeyword"],
  类目: ["categoryName", "category", "categoryId", "categoryIds", "browseNodeId"],
  站点: ["amz_site", "domain", "country", "marketplace", "marketplaceId"],
  物流单号: ["trackingNumber", "trackingNumbers", "carrierNumberList", "trackings", "number"],
  承运商: ["carrier", "carrierName", "carrierId", "carrierCode"],
  品牌: ["brand", "brandName", "brandNames"],
  商品: ["productName", "productId", "productIds", "name"],
  搜索词: ["query", "searchTerm", "search", "term", "titleSearch"],
  日期: ["date", "dateFrom", "dateTo", "startDate", "endDate", "beginDate"],
  投放目标: ["targetingClauses", "campaignNegativeTargetingClauses"],
  否定关键词: ["negativeKeywords", "campaignNegativeKeywords"],
};

const primaryArgumentKeys = ["name", "campaignName", "keywordText", "keyword", "asin", "id", "expression", "value"];

/** The two most telling arguments of a remote tool, each with its label. */
export function summarizeToolArguments(args: unknown): string {
  const fields = { ...asRecord(args), ...asRecord(asRecord(args).body) };
  return Object.entries(ARGUMENT_LABELS)
    .flatMap(([label, keys]) => {
      const value = firstValueSummary(fields, keys);
      return value ? `${label}：${value}` : [];
    })
    .slice(0, 2)
    .join(" · ");
}

export function summarizeArgumentValue(value: unknown): string {
  if (isPlainObject(value)) return firstValueSummary(value, primaryArgumentKeys);
  if (!Array.isArray(value)) return formatScalar(value, 60);
  const shown = value.map(summarizeArgumentValue).filter(Boolean).slice(0, 3);
  const leavesSomeOut = shown.length > 0 && shown.length < value.length;
  return shown.join(LIST_SEPARATOR) + (leavesSomeOut ? ` 等 ${value.length} 项` : "");
}

export function formatScalar(value: unknown, maxLength: number): string {
  if (typeof value === "string") return value.trim().slice(0, maxLength);
  if (typeof value === "boolean") return value ? "是" : "否";
  return Number.isFinite(value) ? String(value) : "";
}

function firstValueSummary(fields: ToolArguments, keys: string[]): string {
  return keys.map((key) => summarizeArgumentValue(fields[key])).find(Boolean) ?? "";
}
