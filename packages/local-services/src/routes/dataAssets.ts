/*
 * Answers questions about the datasets of the member's company: totals with a daily trend, the
 * categories in use, a sorted and paged list, and the loads of one dataset. Every handler gets its
 * datasets from datasetsOf, which also asks for the workspace header. Rows and loads aren't stored
 * one by one. They are derived from a dataset's loadCount, as if it had been loaded once a day up
 * to today with the same number of rows each time.
 */
import { nonBlankText, positiveInteger, strictRecord, z } from "@korvane/protocol";
import { json, Refusal } from "../http/answers.ts";
import { forMember, type MemberCall, type Service } from "../http/routing.ts";
import type { Dataset } from "../state.ts";
import { lookUp } from "../World.ts";

const DAY_MS = 86_400_000;
const ROWS_PER_LOAD = 1000;
const CATEGORIES: Record<string, string> = { advertising: "广告", sales: "销售", finance: "财务" };
/**
 * By age, today's load first. listLoads takes older ones, beyond this list, as successful.
 */
const LATEST_STATES = ["RUNNING", "SUCCESS", "FAILED"];

const paging = { pageNo: positiveInteger, pageSize: positiveInteger };
const OverviewQuery = strictRecord({ appCode: nonBlankText, days: positiveInteger });
const DatasetsQuery = strictRecord({
  ...paging,
  keyword: nonBlankText.optional(),
  businessCategoryCode: nonBlankText.optional(),
  applicationCodes: z.array(nonBlankText).length(1),
  sortBy: z.enum(["UPDATED_AT", "NAME", "PHYSICAL_BYTES", "ROW_COUNT"]),
  sortOrder: z.enum(["ASC", "DESC"]),
});
const LoadsQuery = strictRecord({ ...paging, datasetUrn: nonBlankText, days: positiveInteger });

/** What a dataset is sorted by. */
const SORT_VALUES: Record<z.infer<typeof DatasetsQuery>["sortBy"], (dataset: Dataset) => string | number> = {
  UPDATED_AT: ({ updatedAt }) => updatedAt,
  NAME: ({ name }) => name,
  // An unknown size sorts as 0, just as it counts as 0 in the total of sumUp.
  PHYSICAL_BYTES: ({ bytes }) => bytes ?? 0,
  // Row counts are loadCount times a constant, so this gives the same order.
  ROW_COUNT: ({ loadCount }) => loadCount,
};

const ROOT = "/dunmere-metadata/api/v1/data-assets";

export const dataAssetsService: Service = {
  name: "data-assets",
  host: "api",
  routes: {
    [`POST ${ROOT}/overview/query`]: forMember(sumUp),
    [`GET ${ROOT}/filter-options/categories`]: forMember(listCategories),
    [`POST ${ROOT}/datasets/query`]: forMember(listDatasets),
    [`POST ${ROOT}/datasets/increment-records/query`]: forMember(listLoads),
  },
};

function datasetsOf({ world, request, member }: MemberCall): Dataset[] {
  request.requireHeader("x-korvane-workspace-id", member.company);
  return lookUp(world.state.datasets, member.company) ?? [];
}

function sumUp(call: MemberCall) {
  const { appCode, days } = call.request.requireBody(OverviewQuery);
  const datasets = datasetsOf(call).filter((dataset) => dataset.appCode === appCode);
  const now = call.world.now();
  const trend = Array.from({ length: days }, (_, index) => {
    // The trend runs from the oldest day to today: with 7 days, index 0 is six days ago and index
    // 6 is today.
    const daysAgo = days - 1 - index;
    // A dataset with loadCount 3 was loaded today, yesterday and the day before, so it counts
    // while daysAgo is below 3. Datasets with 1 and 3 loads give 1000, 1000 and 2000 new rows over
    // three days.
    const loaded = datasets.filter(({ loadCount }) => loadCount > daysAgo).length;
    const statDate = new Date(now - daysAgo * DAY_MS).toISOString().slice(0, 10);
    return { statDate, incrementRowCount: loaded * ROWS_PER_LOAD };
  });
  // totalRowCount covers all loads, incrementRowCount only those within the asked days. Without
  // datasets the rate and the last update are null and the sums are 0.
  return json({
    datasetCount: datasets.length,
    totalPhysicalBytes: sum(datasets.map(({ bytes }) => bytes ?? 0)),
    totalRowCount: sum(datasets.map(({ loadCount }) => loadCount * ROWS_PER_LOAD)),
    incrementRowCount: sum(trend.map(({ incrementRowCount }) => incrementRowCount)),
    incrementChangeRate: datasets.length > 0 ? 12.5 : null,
    lastUpdatedAt:
      datasets
        .map(({ updatedAt }) => updatedAt)
        .sort()
        .at(-1) ?? null,
    trend,
  });
}

function listCategories(call: MemberCall) {
  const used = new Set(datasetsOf(call).map(({ category }) => category));
  // Keeps the order of CATEGORIES, and leaves out a category that no dataset of the company has.
  return json(Object.entries(CATEGORIES).flatMap(([code, name]) => (used.has(code) ? { code, name } : [])));
}

/** In an envelope, which the others do without: the application reads both. */
function listDatasets(call: MemberCall) {
  const {
    keyword = "",
    businessCategoryCode,
    applicationCodes,
    sortBy,
    sortOrder,
    pageNo,
    pageSize,
  } = call.request.requireBody(DatasetsQuery);
  const sortValueOf = SORT_VALUES[sortBy];
  const direction = sortOrder === "ASC" ? 1 : -1;
  // Without a keyword the empty text matches every name, and without a category code each dataset
  // is compared with its own category, so neither narrows the list. The filters make a new array,
  // so sorting in place leaves the state's order alone.
  const found = datasetsOf(call)
    .filter(({ appCode }) => applicationCodes.includes(appCode))
    .filter(({ name, category }) => name.includes(keyword) && category === (businessCategoryCode ?? category))
    .sort((a, b) => (sortValueOf(a) < sortValueOf(b) ? -direction : direction));
  // Cut only after filtering and sorting. totalNum counts everything found, so a page past the end
  // is empty but still tells the total.
  const data = found.slice((pageNo - 1) * pageSize, pageNo * pageSize).map(describeDataset);
  return json({ code: 0, message: "", data: { data, totalNum: found.length, currentPage: pageNo } });
}

function describeDataset({ urn, name, category, updatedAt, bytes, loadCount, metricCount }: Dataset) {
  return {
    datasetUrn: urn,
    datasetName: name,
    businessCategoryName: CATEGORIES[category],
    updatedAt,
    relatedMetricCount: metricCount,
    physicalBytes: bytes,
    rowCount: loadCount * ROWS_PER_LOAD,
    incrementRecordCount: loadCount,
  };
}

/** One a day, the latest first. */
function listLoads(call: MemberCall) {
  const { datasetUrn, days, pageNo, pageSize } = call.request.requireBody(LoadsQuery);
  // Searches only the company's own datasets, so the URN of another company's dataset gets the
  // same 404 as an unknown one.
  const dataset = datasetsOf(call).find(({ urn }) => urn === datasetUrn);
  if (!dataset) throw new Refusal(404, "NOT_FOUND", "There is no such dataset.");
  // There can't be more loads than the dataset had. With 7 days and loadCount 3 there are three,
  // with running totals of 3000, 2000 and 1000 rows and the states RUNNING, SUCCESS and FAILED.
  const loads = Array.from({ length: Math.min(days, dataset.loadCount) }, (_, index) => ({
    statAt: new Date(call.world.now() - index * DAY_MS).toISOString(),
    incrementRowCount: ROWS_PER_LOAD,
    cumulativeRowCount: (dataset.loadCount - index) * ROWS_PER_LOAD,
    status: LATEST_STATES[index] ?? "SUCCESS",
  }));
  const data = loads.slice((pageNo - 1) * pageSize, pageNo * pageSize);
  return json({ data, totalNum: loads.length, currentPage: pageNo });
}

function sum(values: number[]): number {
  return values.reduce((total, value) => total + value, 0);
}
