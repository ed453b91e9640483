/*
 * Asks the metadata service about an application's datasets and checks each answer before handing
 * it on. The exported fetch and query functions choose a path, a body and a record, and all go
 * through `ask`, which sends the request, takes off an envelope if there is one and parses the
 * rest against the record. The inferred types therefore describe the payload inside the envelope.
 * `isDataAssetsApp` stands apart: it tells callers whether an application has such data.
 */
import { type Check, isPlainObject, openRecord, z } from "@korvane/protocol";
import { getGatewayClient } from "../../../shell/http/getGatewayClient.ts";
import { parseWithContract } from "../../../shell/operations/parseWithContract.ts";
import { normalizeAppCode } from "../service/standardAccounts.ts";

const OVERVIEW_DAYS = 14;
/** About a century: all there are. */
const INCREMENT_DAYS = 36_500;
/**
 * An object with a key outside this list is taken for the payload itself, so adding a name here
 * changes which answers get unwrapped.
 */
const ENVELOPE_KEYS = ["data", "message", "code"];

/**
 * Takes a number, null or an absent field, so readers of these fields must handle both empty
 * cases.
 */
const optionalNumber = z.number().nullish();

const DataAssetsOverview = openRecord({
  datasetCount: z.number(),
  totalPhysicalBytes: z.number(),
  totalRowCount: z.number(),
  incrementRowCount: z.number(),
  incrementChangeRate: optionalNumber,
  lastUpdatedAt: z.string().nullish(),
  trend: z.array(openRecord({ statDate: z.string(), incrementRowCount: z.number() })).optional(),
});
export type DataAssetsOverview = z.infer<typeof DataAssetsOverview>;

const DataAssetsCategories = z.array(openRecord({ code: z.string(), name: z.string() }));

const DatasetSummary = openRecord({
  datasetUrn: z.string(),
  datasetName: z.string(),
  businessCategoryName: z.string(),
  updatedAt: z.string(),
  relatedMetricCount: z.number(),
  physicalBytes: optionalNumber,
  rowCount: optionalNumber,
  incrementRecordCount: optionalNumber,
});
export type DatasetSummary = z.infer<typeof DatasetSummary>;

const IncrementRecord = openRecord({
  statAt: z.string(),
  incrementRowCount: z.number(),
  cumulativeRowCount: z.number(),
  status: z.string(),
});
export type IncrementRecord = z.infer<typeof IncrementRecord>;

/**
 * A page has its own `data` key, as an envelope does. The required `totalNum` and `currentPage`
 * beside it keep `unwrap` from reducing a bare page to its rows.
 */
const pageOf = <Row extends z.ZodType>(row: Row) =>
  openRecord({ data: z.array(row), totalNum: z.number(), currentPage: z.number() });

export type DatasetSortField = "UPDATED_AT" | "NAME" | "PHYSICAL_BYTES" | "ROW_COUNT";

export interface DatasetQuery {
  keyword: string;
  /** A category's code; "" for all. */
  category: string;
  sort: DatasetSortField;
  sortOrder: "ASC" | "DESC";
  pageSize: number;
}

/** Only these feed datasets. */
export function isDataAssetsApp(appCode: string): boolean {
  // The code is normalized before the lookup, so callers can pass it as they hold it.
  return ["AMAZON_ADS", "AMAZON_VC"].includes(normalizeAppCode(appCode));
}

export function fetchDataAssetsOverview(appCode: string) {
  return ask("overview/query", { appCode, days: OVERVIEW_DAYS }, DataAssetsOverview, "DataAssetsOverviewResponse");
}

export function fetchDataAssetsCategories() {
  // The undefined body makes `ask` send a GET; the other requests here are POSTs.
  return ask("filter-options/categories", undefined, DataAssetsCategories, "DataAssetsCategoriesResponse");
}

export function queryDatasets(appCode: string, query: DatasetQuery, pageNo: number) {
  const { keyword, category, sort: sortBy, sortOrder, pageSize } = query;
  // Spreading an empty string adds no key, so a blank filter is left out rather than sent as "".
  // With keyword "" and category "c1", the body has `businessCategoryCode: "c1"` and no `keyword`.
  const body = {
    ...(keyword && { keyword }),
    ...(category && { businessCategoryCode: category }),
    applicationCodes: [appCode],
    sortBy,
    sortOrder,
    pageNo,
    pageSize,
  };
  return ask("datasets/query", body, pageOf(DatasetSummary), "DataAssetsDatasetsResponse");
}

export function queryIncrementRecords(query: { datasetUrn: string; pageNo: number; pageSize: number }) {
  const body = { ...query, days: INCREMENT_DAYS };
  const name = "DataAssetsIncrementRecordsResponse";
  return ask("datasets/increment-records/query", body, pageOf(IncrementRecord), name);
}

/** Without a body, nothing but the answer is asked for. */
async function ask<Value>(path: string, body: object | undefined, record: Check<Value>, name: string): Promise<Value> {
  const client = getGatewayClient("dunmere-metadata");
  const [url, options] = [`/api/v1/data-assets/${path}`, { includeWorkspaceHeader: true }];
  const answer = await (body ? client.post(url, body, options) : client.get(url, options));
  // Unwrapping has to come first, because the records describe the payload and not the envelope.
  return parseWithContract(record, unwrap(answer), name, { source: "http" });
}

/** Some answers come in an envelope. */
function unwrap(answer: unknown): unknown {
  // `{ code, message, data: page }` gives the page, while `{ data, totalNum, currentPage }` comes
  // back whole because `totalNum` is not an envelope key. Arrays and other values that are not
  // plain objects also pass through. Only one layer is taken off, so the rows of an enveloped page
  // stay under its `data`.
  const isEnvelope =
    isPlainObject(answer) && "data" in answer && Object.keys(answer).every((key) => ENVELOPE_KEYS.includes(key));
  return isEnvelope ? answer.data : answer;
}
