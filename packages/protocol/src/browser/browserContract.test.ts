import { expect, test } from "vitest";
import { check, checked } from "../checkKit.ts";
import {
  compilePluginAutofillRules,
  matchesPluginLoginSurfaceUrl,
  matchesReviewedPluginAutofillOrigin,
} from "./pluginAutofillMatching.ts";
import { PluginAutofillRuleFile, PluginAutofillRuleFiles, ReviewedPluginAutofillRule } from "./pluginAutofillRules.ts";
import {
  isPriceTrackerFrameAllowed,
  isPriceTrackerParentOrigin,
  PRICE_TRACKER_BOX_PATH,
  PRICE_TRACKER_BOX_URL,
  PRICE_TRACKER_ORIGIN,
} from "./priceTracker.ts";
import { type AutofillPlatformEntry, extractLoginFieldSelectors, isLoginPage } from "./storeLoginRules.ts";

const top = {
  id: "page",
  frame: "top" as const,
  origins: ["https://a.example", "https://b.example"],
  paths: ["/login"],
  regionSelector: "form",
  selectors: { username: "#user", password: "#pass" },
};
const box = {
  ...top,
  id: "box",
  frame: "iframe",
  origins: [PRICE_TRACKER_ORIGIN],
  paths: [PRICE_TRACKER_BOX_PATH],
  parentOriginPatterns: ["^https://([a-z]+\\.)?shop\\.example$"],
};
const file = { schemaVersion: 1, pluginId: "demo", enabled: true, loginMode: "password", surfaces: [top, box] };
const withSurface = (change: object) => [{ ...file, surfaces: [{ ...top, ...change }] }];
const sms = { ...file, loginMode: "sms", manualReason: "By text message" };

test.each<[unknown, string]>([
  [[file, file], "Duplicate plugin identity"],
  [[{ ...file, surfaces: [top, top] }], "Duplicate surface id"],
  [[{ ...file, other: 1 }], "other"],
  [[{ ...sms, enabled: false }], "selectors"],
  [[sms], "false"],
  [withSurface({ parentOrigins: ["https://a.example"] }), "Only iframe surfaces require parentOrigins"],
  [withSurface({ frame: "iframe" }), "Only iframe surfaces require parentOrigins"],
  [withSurface({ origins: undefined }), "At least one exact origin"],
  [withSurface({ origins: ["https://a.example/"] }), "exact HTTPS origin"],
  [withSurface({ originPatterns: ["^https://a\\.example"] }), "anchored"],
  [withSurface({ originPatterns: ["^https://($"] }), "anchored"],
])("faulty rule files are refused (%#)", (files, message) => {
  expect(JSON.stringify(check(PluginAutofillRuleFiles, files))).toContain(message);
});

test("enabled rule files compile to rules that pass their own check", () => {
  const files = [
    { ...file, extensionId: "x", versions: [] },
    { ...file, pluginId: "off", enabled: false },
  ];
  const rules = compilePluginAutofillRules(checked(PluginAutofillRuleFiles, files));
  expect(rules.map((rule) => checked(ReviewedPluginAutofillRule, rule).frameIds)).toEqual([[0], []]);
  expect(rules.map((rule) => matchesReviewedPluginAutofillOrigin(rule, "https://b.example"))).toEqual([true, false]);
});

test.each([
  ["https://a.example/login?next=1#x", true],
  ["https://c.example/account/new", true],
  ["https://c.example.evil.test/login", false],
  ["https://evil.test/https://a.example/login", false],
  ["https://user@a.example/login", false],
  ["https://a.example:8443/login", false],
  ["https://a.example/account/../other", false],
  ["http://a.example/login", false],
  ["blob:https://a.example/login", false],
])("a surface and %s", (url, matches) => {
  const surface = { ...top, pathPrefixes: ["/account/"], originPatterns: ["^https://c\\.example|never$"] };
  expect(matchesPluginLoginSurfaceUrl(surface, url)).toBe(matches);
});

test("the price tracker's box is admitted for the plugin and the parents that its rules name", () => {
  const files = [checked(PluginAutofillRuleFile, file)];
  expect(isPriceTrackerFrameAllowed("demo", `${PRICE_TRACKER_BOX_URL}#1`, files)).toBe(true);
  expect(isPriceTrackerFrameAllowed("other", PRICE_TRACKER_BOX_URL, files)).toBe(false);
  expect(isPriceTrackerFrameAllowed("demo", `https://evil.test/?${PRICE_TRACKER_BOX_URL}`, files)).toBe(false);
  expect(isPriceTrackerParentOrigin("https://www.shop.example", files)).toBe(true);
  expect(isPriceTrackerParentOrigin("https://www.shop.example", files, "other")).toBe(false);
  expect(isPriceTrackerParentOrigin("https://a.example", files)).toBe(false);
});

const platform: AutofillPlatformEntry = {
  platformKey: "shop",
  loginPage: {
    urlPatterns: ["https://*.shop.example/ap/signin", "https://id.example/login.*", "not an address"],
    steps: [
      { key: "account", actions: [{ type: "fill", selector: "#email", field: "loginAccount" }] },
      { key: "again", actions: [{ type: "fill", selector: ["#email", "#phone"], field: "loginAccount" }] },
    ],
  },
};

test.each([
  ["https://seller.shop.example/ap/signin?to=1", true],
  ["https://SHOP.example/ap/signin", true],
  ["https://id.example/login.html", true],
  ["https://id.example/login-html", false],
  ["https://www.id.example/login.html", false],
  ["https://evilshop.example/ap/signin", false],
  ["https://evil.test/.shop.example/ap/signin", false],
  ["https://seller.shop.example@evil.test/ap/signin", false],
  ["https://seller.shop.example/ap/signin/more", false],
  ["http://seller.shop.example/ap/signin", false],
])("a store's login page and %s", (url, matches) => {
  expect(isLoginPage(url, { version: "1", updatedAt: "today", platforms: [platform] }) === platform).toBe(matches);
});

test("a field that several steps fill has all their selectors", () => {
  expect(extractLoginFieldSelectors(platform)).toEqual({ accountSelector: ["#email", "#phone"] });
});
