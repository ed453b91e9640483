/*
 * Offers the store accounts and advertising campaigns that a form can choose from. Both handlers
 * start from usableAccounts, so a campaign can be found only in a store that the account list
 * would offer too. The accounts are paged by page number, the campaigns by offset and limit.
 */
import { nonNegativeInteger, openRecord, positiveInteger, z } from "@korvane/protocol";
import { json } from "../http/answers.ts";
import { forMember, type MemberCall, type Service } from "../http/routing.ts";
import { lookUp } from "../World.ts";

const AccountsQuery = openRecord({ currentPage: positiveInteger, pageSize: positiveInteger });
const GraphQuery = openRecord({
  query: z.string(),
  variables: openRecord({
    storeId: z.string(),
    keyword: z.string(),
    limit: positiveInteger,
    offset: nonNegativeInteger,
  }),
});

/** What the forms of the task templates offer to choose from. */
export const formOptionsService: Service = {
  name: "form-options",
  host: "api",
  routes: {
    "POST /dunmere-oauth/api/client/accounts/list": forMember(listAccounts),
    "POST /dunmere-query-runtime/graphql": forMember(listCampaigns),
  },
};

/**
 * Accounts whose authorization isn't in force are left out. A company without accounts gets an
 * empty list.
 */
function usableAccounts({ world, member }: MemberCall) {
  return (lookUp(world.state.applicationAccounts, member.company) ?? []).filter((it) => it.authState === "authorized");
}

function listAccounts(call: MemberCall) {
  const { currentPage, pageSize } = call.request.requireBody(AccountsQuery);
  const accounts = usableAccounts(call);
  const applications = lookUp(call.world.state.applications, call.member.company) ?? {};
  // The end of the page, not its start: page 2 of 10 gives 20, so the slice is 10 to 20, and there
  // is more only if the company has over 20 accounts.
  const end = currentPage * pageSize;
  const records = accounts.slice(end - pageSize, end).map(({ accountCode, aliasName, appCode, marketplaceCode }) => ({
    storeId: accountCode,
    aliasName,
    appCode,
    marketplaceCode,
    appName: lookUp(applications, appCode)?.appName,
  }));
  return json({ code: 200, data: { records, hasMore: end < accounts.length } });
}

/** Knows this one query, and of patterns only a word between two percent signs. */
function listCampaigns(call: MemberCall) {
  const { query, variables } = call.request.requireBody(GraphQuery);
  // Answered as GraphQL reports errors, in the body under errors, not by a refusal.
  if (!query.includes("amazon_ads_ads_campaigns")) return json({ errors: [{ message: "There is no such field." }] });
  const { storeId, keyword, limit, offset } = variables;
  // Takes one percent sign off each end: "%Spring%" becomes "spring", and "%%" becomes empty and
  // matches every campaign.
  const word = keyword.replace(/^%|%$/g, "").toLowerCase();
  // An unknown or unusable store gives an empty list, not an error. The filter copies the array
  // before it is sorted in place.
  const found = (usableAccounts(call).find(({ accountCode }) => accountCode === storeId)?.campaigns ?? [])
    .filter(({ name }) => name.toLowerCase().includes(word))
    .sort((a, b) => a.name.localeCompare(b.name));
  // Counted after filtering and sorting, so the offsets stay steady from page to page as long as
  // the campaigns don't change.
  const nodes = found
    .slice(offset, offset + limit)
    .map(({ id, name, adType }) => ({ campaign_id: id, campaign_name: name, store_id: storeId, ad_type: adType }));
  return json({
    data: { amazon_ads_ads_campaigns: { nodes, pagination: { has_more: offset + limit < found.length } } },
  });
}
