/*
 * Loads the user's accounts page by page, filters them, and turns them into sorted groups of
 * options for a picker. Records are read loosely, because the same fact may stand under several
 * names. All pages are fetched before the filter runs, so paging depends on what the service sends
 * and not on how many accounts pass. A refusal on any page fails the whole listing instead of
 * giving a partial one.
 */
import { groupBy } from "es-toolkit";
import { asRecord, type LooseRecord, recordsIn } from "#shared/looseRecords.ts";
import type { ApiClient } from "../../../shell/http/ApiClient.ts";
import { normalizePlatformName } from "../templates/toScenarioField.ts";
import { onePerValue, type PickerOptionGroup, recordText } from "./PickerOption.ts";

/**
 * Both conditions must hold when both are given. A missing one doesn't restrict, but an empty
 * `appCodes` list lets no account through.
 */
export interface AccountFilter {
  appCodes?: readonly string[];
  /** A platform, as a template names it. */
  channel?: string;
}

const ACCOUNT_PAGE_SIZE = 100;
/**
 * Keys and spellings are compared with normalized platform names, so a new entry must be written
 * in the normalized form. A platform without an entry matches only its own name.
 */
const CHANNEL_ALIASES = new Map([
  ["amazonads", ["amazonads", "亚马逊广告"]],
  ["amazonsc", ["amazonsc", "amazonsellercentral", "亚马逊sc", "亚马逊卖家中心"]],
  ["amazonvc", ["amazonvc", "amazonvendorcentral", "亚马逊vc", "亚马逊供应商中心"]],
  ["tiktokshop", ["tiktokshop", "tiktok电商"]],
]);

/** The accounts that the user may use, by application and site. */
export async function listAccountOptionGroups(
  client: Pick<ApiClient, "post">,
  filter: AccountFilter,
  signal?: AbortSignal,
): Promise<PickerOptionGroup[]> {
  const records = (await fetchAllAccounts(client, signal)).filter((record) => passes(record, filter));
  const byLabel = (a: { label: string }, b: { label: string }) => a.label.localeCompare(b.label, "zh-CN");
  // `toOption` drops an account without an id, which can leave a group empty, so empty groups are
  // removed afterwards. Options and groups are both sorted by label in Chinese order.
  return Object.entries(groupBy(records, groupLabelOf))
    .map(([label, members]) => ({ label, options: onePerValue(members.flatMap(toOption)).sort(byLabel) }))
    .filter(({ options }) => options.length > 0)
    .sort(byLabel);
}

async function fetchAllAccounts(client: Pick<ApiClient, "post">, signal?: AbortSignal): Promise<LooseRecord[]> {
  const all: LooseRecord[] = [];
  const seen = new Set<string>();
  // The loop has no limit of its own: it ends when a page brings nothing new, when no more pages
  // are reported, or when a request throws.
  for (let page = 1; ; page++) {
    const query = { currentPage: page, pageSize: ACCOUNT_PAGE_SIZE };
    const answer = asRecord(await client.post("/api/client/accounts/list", query, { signal }));
    // This service refuses with status 200. Read as an empty list, that would tell the user to ask for access.
    if (Number(answer.code) >= 400) {
      throw Object.assign(new Error(recordText(answer, "message")), { code: "ACCOUNT_LIST_REFUSED" });
    }
    const body = asRecord(answer.data, answer);
    // The first of these names that holds an array is taken, even if that array is empty.
    const records = recordsIn([body.records, body.list, body.items, body.content, body.data].find(Array.isArray));
    const seenBefore = seen.size;
    // An id counts as seen only within its group, as the same id may appear under another
    // application or site. A record without an id is compared by its whole content.
    for (const record of records) seen.add(JSON.stringify([groupLabelOf(record), idOf(record) ?? record]));
    all.push(...records);
    // A service that overlooks the page number would promise more for ever.
    if (seen.size === seenBefore || !hasMorePages(body, page, records.length)) return all;
  }
}

/**
 * The most direct statement wins: a boolean flag, then a page count, then a total, then the size
 * of the page. With a total of 250, page 2 gives 200 < 250 and goes on, and page 3 gives 300 and
 * stops. With none of these, 100 records mean another page and 99 mean the end.
 */
function hasMorePages(body: LooseRecord, page: number, recordCount: number): boolean {
  const said = body.hasMore ?? body.isMore;
  if (typeof said === "boolean") return said;
  const pageCount = toNumber(body.totalPage ?? body.totalPages ?? body.pages);
  if (Number.isFinite(pageCount)) return page < pageCount;
  const total = toNumber(body.total);
  return Number.isFinite(total) ? page * ACCOUNT_PAGE_SIZE < total : recordCount === ACCOUNT_PAGE_SIZE;
}

/**
 * Null must count as not stated. `Number(null)` would be 0, and a total of 0 would end the listing
 * after the first page.
 */
function toNumber(value: unknown): number {
  return typeof value === "number" || typeof value === "string" ? Number(value) : Number.NaN;
}

function passes(record: LooseRecord, { appCodes, channel }: AccountFilter): boolean {
  if (appCodes && !appCodes.includes(recordText(record, "appCode") ?? "")) return false;
  if (!channel?.trim()) return true;
  const platform = normalizePlatformName(channel);
  const aliases = CHANNEL_ALIASES.get(platform) ?? [platform];
  // Either the code or the name may identify the platform. A channel that normalizes to "amazonsc"
  // also accepts an account whose name normalizes to "amazonsellercentral".
  return ["appCode", "appName"].some((key) => aliases.includes(normalizePlatformName(recordText(record, key) ?? "")));
}

function idOf(record: LooseRecord): string | undefined {
  return recordText(record, "storeId", "store_id", "accountCode");
}

function toOption(record: LooseRecord) {
  const value = idOf(record);
  // The result is a list of one or none, so that `flatMap` can leave out accounts without an id.
  // An account without any name shows its id.
  return value ? [{ value, label: recordText(record, "aliasName", "accountName", "accountEmail") ?? value }] : [];
}

function groupLabelOf(record: LooseRecord): string {
  const application = recordText(record, "appName", "appCode") ?? "其他应用";
  return `${application} · ${recordText(record, "marketplaceCode", "marketplace") ?? "未指定站点"}`;
}
