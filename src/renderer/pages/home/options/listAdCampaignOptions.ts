/*
 * Queries the campaigns of one store by name and returns them as a single group of options. Only
 * the first page is requested, so a longer list is reached by narrowing the keyword. An answer
 * that isn't an object, or that carries errors, throws with a code instead of looking like an
 * empty result.
 */
import { isPlainObject } from "@korvane/protocol";
import { asRecord, firstText, recordsIn } from "#shared/looseRecords.ts";
import type { ApiClient } from "../../../shell/http/ApiClient.ts";
import { onePerValue, type PickerOptionGroup, recordText } from "./PickerOption.ts";

const CAMPAIGN_PAGE_SIZE = 20;
const QUERY = `query AdCampaignOptions($storeId: String!, $keyword: String!, $limit: Int!, $offset: Int!) {
  amazon_ads_ads_campaigns(
    where: { _and: [{ store_id: { _eq: $storeId } }, { campaign_name: { _ilike: $keyword } }] }
    order_by: [{ campaign_name: ASC }]
    limit: $limit
    offset: $offset
  ) {
    nodes { campaign_id campaign_name store_id ad_type }
    pagination { has_more }
  }
}`;
/**
 * The spellings are compared after all but the letters A to Z are removed, so they are written in
 * capitals without spaces or underscores.
 */
const AD_TYPES = Object.entries({
  SP: ["SP", "SPONSOREDPRODUCT", "SPONSOREDPRODUCTS"],
  SB: ["SB", "SPONSOREDBRAND", "SPONSOREDBRANDS"],
  SD: ["SD", "SPONSOREDDISPLAY"],
});

/** The first twenty by name. The others are found by searching. */
export async function listAdCampaignOptions(
  client: Pick<ApiClient, "post">,
  { storeId, keyword = "" }: { storeId: string; keyword?: string },
  signal?: AbortSignal,
): Promise<PickerOptionGroup[]> {
  // The percent signs let the keyword stand anywhere in the name, in either case. An empty keyword
  // becomes "%%", which matches any name.
  const variables = { storeId, keyword: `%${keyword.trim()}%`, limit: CAMPAIGN_PAGE_SIZE, offset: 0 };
  const answer = await client.post("/graphql", { query: QUERY, variables }, { signal });
  const { data, errors } = asRecord(answer);
  // GraphQL can report errors inside a successful response, so the body must be checked. An
  // `errors` array fails the query even when data came with it.
  if (!isPlainObject(answer) || Array.isArray(errors)) {
    const message = firstText(recordsIn(errors)[0], "message") ?? "广告活动查询失败";
    throw Object.assign(new Error(message), { code: "CAMPAIGN_QUERY_FAILED" });
  }
  const options = recordsIn(asRecord(asRecord(data).amazon_ads_ads_campaigns).nodes).flatMap((node) => {
    const [value, label] = [recordText(node, "campaign_id"), recordText(node, "campaign_name")];
    return value && label ? [{ value, label, campaignType: normalizeAdType(recordText(node, "ad_type")) }] : [];
  });
  // No campaigns give no group at all, rather than a heading with nothing under it.
  return options.length > 0 ? [{ label: "广告活动", options: onePerValue(options) }] : [];
}

function normalizeAdType(type: string | undefined): string {
  if (!type) return "未知类型";
  // "Sponsored Products" becomes "SPONSOREDPRODUCTS" and gives SP. An unknown type such as "video"
  // is shown in capitals, as "VIDEO".
  const letters = type.toUpperCase().replace(/[^A-Z]/g, "");
  return AD_TYPES.find(([, spellings]) => spellings.includes(letters))?.[0] ?? type.toUpperCase();
}
