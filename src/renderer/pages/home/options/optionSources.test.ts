/*
 * Runs both option loaders against stub clients whose `post` is a mock, so the tests need no
 * service. One group of cases counts the pages that the account loader asks for. The others give a
 * loader one fixed answer and check the groups that it builds or the error that it throws.
 */
import { range } from "es-toolkit";
import { expect, test, vi } from "vitest";
import { listAccountOptionGroups } from "./listAccountOptionGroups.ts";
import { listAdCampaignOptions } from "./listAdCampaignOptions.ts";

const answering = (answer: unknown) => ({ post: vi.fn(async () => answer) });
/**
 * Ids run from page * 100 to page * 100 + 99, so two different pages share none and each one
 * brings new accounts.
 */
const fullPage = (page: number) => range(100).map((index) => ({ storeId: page * 100 + index }));

// The number is how many requests must be made. A total of 250 takes three pages of 100. A
// `totalPage` of "2" wins over a total of 900, and so does `hasMore: false`. The slice leaves 100
// rows on page 1 and 99 on page 2, which ends it there.
test.each<[string, (page: number) => object, number]>([
  ["a total", (page) => ({ records: fullPage(page), total: 250 }), 3],
  ["a count of pages", (page) => ({ data: fullPage(page), totalPage: "2", total: 900 }), 2],
  ["the word that none follow", (page) => ({ records: fullPage(page), hasMore: false, total: 900 }), 1],
  ["a page that isn't full", (page) => ({ list: fullPage(page).slice(page - 1) }), 2],
  ["a page that brings nothing new", () => ({ records: fullPage(1), hasMore: true }), 2],
])("the pages of accounts end by %s", async (_, pageOf, count) => {
  const post = vi.fn(async (_url: string, query: unknown) => ({ data: pageOf(Object(query).currentPage) }));
  await listAccountOptionGroups({ post }, {});
  expect(post).toHaveBeenCalledTimes(count);
});

test("accounts are filtered, named, grouped and sorted", async () => {
  // Ids 1 and "1" are one account, and the later row's name "New" wins. The row without an id is
  // dropped, so no group for DE appears.
  const client = answering({
    items: [
      { storeId: 1, aliasName: "Old", appCode: "AMAZON_VC", marketplace: "US" },
      { store_id: "2", accountEmail: "a@example.com", appCode: "AMAZON_VC", marketplaceCode: "US" },
      { storeId: "1", aliasName: "New", appCode: "AMAZON_VC", marketplace: "US" },
      { accountCode: "3", appName: "亚马逊 VC" },
      { accountCode: "4", appCode: "AMAZON_ADS" },
      { aliasName: "No id", appCode: "AMAZON_VC", marketplace: "DE" },
    ],
  });
  const groups = await listAccountOptionGroups(client, { channel: "Amazon VC" });
  expect(Object.fromEntries(groups.map(({ label, options }) => [label, options.map((it) => it.label)]))).toEqual({
    "AMAZON_VC · US": ["a@example.com", "New"],
    "亚马逊 VC · 未指定站点": ["3"],
  });
  expect(await listAccountOptionGroups(client, { appCodes: ["AMAZON_ADS"] })).toMatchObject([
    { options: [{ value: "4" }] },
  ]);
});

test("a refusal is a failure, an answer without a list is no accounts", async () => {
  await expect(listAccountOptionGroups(answering({ code: 500, message: "Down" }), {})).rejects.toThrow("Down");
  expect(await listAccountOptionGroups(answering({ code: 200, data: {} }), {})).toEqual([]);
});

test("campaigns are asked for by a pattern and get short types; any list of errors is a failure", async () => {
  const nodes = ["sponsored_products", "video", null].map((ad_type, index) => ({
    campaign_id: index,
    campaign_name: "C",
    ad_type,
  }));
  // The fourth node has an id but no name, and only three options are expected. The first node
  // shows that an id of 0 is kept.
  const data = { amazon_ads_ads_campaigns: { nodes: [...nodes, { campaign_id: 9 }] } };
  const client = answering({ data });
  const [group] = await listAdCampaignOptions(client, { storeId: "E1", keyword: " lamp " });
  expect(group?.options.map(({ campaignType }) => campaignType)).toEqual(["SP", "VIDEO", "未知类型"]);
  expect(client.post.mock.lastCall).toMatchObject([
    "/graphql",
    { variables: { storeId: "E1", keyword: "%lamp%" } },
    {},
  ]);
  // An empty `errors` list fails the query even with good data beside it, and so does an answer
  // that isn't an object.
  for (const answer of [{ data, errors: [] }, "<html>"]) {
    await expect(listAdCampaignOptions(answering(answer), { storeId: "E1" })).rejects.toThrow("广告活动查询失败");
  }
});
