/*
 * Reads credit quota, usage distribution and usage records from the gateway and checks the answers
 * against schemas. Each reader passes `ask` a schema and a request, and gets back only the `data`
 * inside the answer. The types the cards use are inferred from these schemas, so the two can't
 * drift apart.
 */
import { checked, maybeText, openRecord, z } from "@korvane/protocol";
import { getApiClient } from "../../../shell/http/getApiClient.ts";

/**
 * Both the request and the pagination use this; if they differed, the page count would be wrong.
 */
export const USAGE_RECORDS_PAGE_SIZE = 10;

const CreditQuota = openRecord({
  /** "DEFAULT_AVAILABLE", "DISABLED", "CAPPED", or another state in which the member has a quota. */
  quotaStatus: z.string(),
  /** The company has used up all of its credits. */
  orgCapped: z.boolean().nullish(),
  periodUsage: z.number(),
  quota: z.number().nullish(),
  periodStart: maybeText,
  periodEnd: maybeText,
});
export type CreditQuota = z.infer<typeof CreditQuota>;

const UsageDistributionItem = openRecord({ label: z.string(), date: z.string(), usage: z.number() });
export type UsageDistributionItem = z.infer<typeof UsageDistributionItem>;

const UsageRecord = openRecord({ occurredAt: z.string(), model: maybeText, usage: z.number().nullish() });
const UsageRecordPage = openRecord({ data: z.array(UsageRecord).nullish(), totalNum: z.number() });

export type UsagePeriod = "TODAY" | "WEEK";

/** Days as "YYYY-MM-DD", both included. */
export interface UsageRange {
  startDate: string;
  endDate: string;
}

export function readCreditQuota(): Promise<CreditQuota> {
  return ask(openRecord({ data: CreditQuota }), () => getApiClient().get(pathOf("quota")));
}

export async function readUsageDistribution(period: UsagePeriod): Promise<UsageDistributionItem[]> {
  const record = openRecord({ data: openRecord({ items: z.array(UsageDistributionItem).nullish() }) });
  const { items } = await ask(record, () => getApiClient().get(pathOf(`distribution?type=${period}`)));
  // A missing list counts as no usage, so the chart always gets an array.
  return items ?? [];
}

/** Null when the service has nothing to tell. */
export function readUsageRecords(range: UsageRange, currentPage: number) {
  const query = { ...range, currentPage, pageSize: USAGE_RECORDS_PAGE_SIZE };
  // Both an absent `data` and an explicit null come out as null, without failing the check.
  const record = openRecord({ data: UsageRecordPage.nullable().default(null) });
  return ask(record, () => getApiClient().post(pathOf("records"), query));
}

export function formatCredits(credits: number): string {
  // Groups thousands the same way in every language of the page: 1234567.5 becomes "1,234,567.5".
  return credits.toLocaleString("en-US");
}

/**
 * Takes the request as a function, so that even a throw while it is being built becomes a
 * rejection of this promise.
 */
async function ask<Data>(record: z.ZodType<{ data: Data }>, request: () => Promise<unknown>): Promise<Data> {
  return checked(record, await request()).data;
}

function pathOf(what: string): string {
  return `/gateway/dunmere-bms/user/usage/${what}`;
}
