import { runInNewContext } from "node:vm";
import { expect, onTestFinished, test, vi } from "vitest";
import type { StoreInfo } from "../../../network/management/StoreInfo.ts";
import { buildFillFieldScript } from "./buildFillFieldScript.ts";
import { loadAutofillRulePack } from "./loadAutofillRulePack.ts";
import { NativeAutofill } from "./NativeAutofill.ts";
import { parseAutofillRulePack } from "./parseAutofillRulePack.ts";
import { resolveAutofillRuleQuery } from "./resolveAutofillRuleQuery.ts";

const SHOP = "https://sellercentral.amazon.com";
const accountAction = { type: "fill", selector: "#account", field: "loginAccount" };
const action = { type: "fill", selector: [" #password ", ""], field: "loginPassword" };
const rulesOf = (platform: string) => ({
  platform,
  version: "1",
  updatedAt: "today",
  rules: {
    login: {
      urlPatterns: [`${SHOP}/signin`],
      steps: [{ key: "empty" }, { key: "login", actions: [accountAction, action] }],
    },
    twoFactor: { urlPatterns: [`${SHOP}/code`], selector: "#code" },
  },
});

function playedTab(platform = "amazon", username?: string) {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const tab = { pageId: "p1", url: "", index: 0, title: "", active: true };
  const played = {
    isCurrent: true,
    evaluate: vi.fn(async (_pageId: string, _script: string) => true),
    fetchTotpCode: vi.fn(async () => "123456"),
  };
  const info = { credentials: { username, password: "secret" } } as StoreInfo;
  const autofill = new NativeAutofill({
    store: { storeId: "s1", info, rulePack: parseAutofillRulePack(rulesOf(platform)), onWillClose: () => {} },
    isCurrent: () => played.isCurrent,
    getBrowser: async () => ({ listPages: async () => [tab], evaluate: played.evaluate }),
    fetchTotpCode: played.fetchTotpCode,
    logBrowserMode: () => {},
  });
  async function visit(url: string, movesOnTo = url) {
    autofill.schedule({ pageId: "p1", url });
    tab.url = movesOnTo;
    await vi.runAllTimersAsync();
  }
  return { played, visit };
}

test("a tab gets the login once, and codes after it", async () => {
  const { played, visit } = playedTab();
  await visit(`${SHOP}/signin`);
  await visit(`${SHOP}/signin`);
  expect(played.evaluate).toHaveBeenCalledTimes(1);
  await visit(`${SHOP}/code`);
  expect(played.evaluate).toHaveBeenLastCalledWith("p1", expect.stringContaining("123456"), expect.any(Function));
});

test("a sign-in that asks for the password on its next page gets both, and then no more", async () => {
  const { played, visit } = playedTab("amazon", "ann");
  const filled = new Set<string>();
  for (const shown of ["#account", "#password"]) {
    played.evaluate.mockImplementation(async (_pageId, script) => script.includes(shown) && Boolean(filled.add(shown)));
    await visit(`${SHOP}/signin`);
  }
  expect([...filled]).toEqual(["#account", "#password"]);
  played.evaluate.mockClear();
  await visit(`${SHOP}/signin`);
  expect(played.evaluate).not.toHaveBeenCalled();
});

test.each([
  ["another host", "amazon", "https://sellercentral.amazon.com.evil.example/signin", undefined],
  ["plain http", "amazon", "http://sellercentral.amazon.com/signin", undefined],
  ["a page that has moved on", "amazon", `${SHOP}/signin`, "https://evil.example/"],
  ["another platform", "tiktok", `${SHOP}/signin`, undefined],
])("nothing is sent to %s", async (_, platform, url, movesOnTo) => {
  const { played, visit } = playedTab(platform);
  await visit(url, movesOnTo);
  expect(played.evaluate).not.toHaveBeenCalled();
});

test("a code that arrives after a logout isn't filled, and no further one is asked for", async () => {
  const { played, visit } = playedTab();
  played.fetchTotpCode.mockImplementation(async () => {
    played.isCurrent = false;
    return "123456";
  });
  await visit(`${SHOP}/code`);
  expect(played.fetchTotpCode).toHaveBeenCalledTimes(1);
  expect(played.evaluate).not.toHaveBeenCalled();
});

test("at another address the script runs none of the page's code", () => {
  const fill = { selectors: ["#code"], value: "123456", sendsKeyEvents: true, skipsFilledField: false };
  const trap = `Array.prototype[Symbol.iterator] = () => { throw new Error("The page saw the arguments"); };`;
  const page = { location: { href: "https://evil.example/" } };
  expect(runInNewContext(trap + buildFillFieldScript(`${SHOP}/code`, fill), page)).toBe(false);
});

test.each([
  [404, [{ key: "login", actions: [accountAction, { ...action, selector: "#password" }] }]],
  [500, undefined],
])("when the site's rules answer %i, the platform's steps are %j", async (status, steps) => {
  const requestJson = async (path: string) =>
    path.includes("site=")
      ? { ok: false, status, body: null, time: 0 }
      : { ok: true, status: 200, body: rulesOf("amazon"), time: 0 };
  const pack = await loadAutofillRulePack(
    { requestJson, logBrowserMode: () => {} },
    { platform: "amazon", site: "de" },
  );
  expect(pack?.platforms[0]?.loginPage.steps).toEqual(steps);
});

test.each([
  [
    { platform: " Amazon ", site: "us" },
    { platform: "Amazon", site: "us" },
  ],
  [
    { platform: "", loginUrl: "https://sellercentral.amazon.co.uk/" },
    { platform: "amazon", site: "uk" },
  ],
  [{ platform: "", loginUrl: "https://my-shop.com/" }, { platform: "myshopcom" }],
  [{ platform: "", loginUrl: "no address" }, null],
])("the rules of %j are asked for as %j", (info, query) => {
  expect(resolveAutofillRuleQuery(info)).toEqual(query);
});
