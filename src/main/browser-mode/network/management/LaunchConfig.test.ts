/*
 * Pins down how a loosely shaped launch configuration becomes one strict result. Problems with the
 * company, the token or the address throw, whereas a faulty plugin is only recorded as a failure
 * beside the good ones. The `parse` helper lays a case's fields over the smallest accepted input,
 * with a fixed session and clock, so each case shows only what it varies.
 */
import { KORVANE_BROWSER_EXTENSION_ID } from "@korvane/protocol";
import { expect, test } from "vitest";
import { parseLaunchConfig } from "./LaunchConfig.ts";
import { resolveProxyTokenExpiry } from "./resolveProxyTokenExpiry.ts";
import { maskAccount } from "./StoreInfo.ts";

/**
 * Fixed because defaults derive from it: the fingerprint's seed is this very number, and a token
 * without a readable end lasts 50 minutes, until 08:50.
 */
const NOW = Date.parse("2025-06-02T08:00:00Z");
const SESSION = { shopId: "s1", envId: "e1", sessionId: "r1" };
const SMALLEST = { identity: { workspaceId: "c1" }, proxyToken: "pt", popEndpoint: { host: "pop.example" } };
/**
 * The spread is shallow: a case that gives `popEndpoint: { port: 1 }` replaces the whole object
 * and so has no host. A null company means there is none to compare with.
 */
const parse = (fields: object, company: string | null = "c1") =>
  parseLaunchConfig({ ...SMALLEST, ...fields }, SESSION, company, NOW);

test("each field is the first of its names that isn't blank, else its default", () => {
  // Lacks the format and the authenticator's name, so it is dropped from the result while `whole`
  // stays.
  const passkey = { rpId: "a", storeId: "s1", pageId: "p", credentialId: "AQ", privateKey: "k" };
  const whole = { ...passkey, privateKeyFormat: "PKCS#8 Base64", authenticatorName: "Local" };
  const config = parse({
    identity: { workspaceId: " ", companyId: "c1", nickname: "Annie" },
    proxyToken: "",
    token: "pt",
    envId: "e2",
    fingerprint: { platform: "android", seed: "7", language: "de" },
    storeInfo: { storeName: " ", site: 1, exitIp: "203.0.113.7" },
    shop: { shopName: "Acme", site: "de" },
    env: { site: "us", region: "Germany", boundIp: "203.0.113.8" },
    credentials: { loginAccount: "abcdefg", loginPassword: " blanks count " },
    allowedDomains: [" Shop.Example ", "shop.example", "", 1],
    passkeys: [passkey, whole, null],
  });
  // Blank and wrongly typed values are passed over alike: the site 1 isn't text, so the shop's
  // "de" is taken before the environment's "us", and the seed "7" gives way to the clock. The
  // password keeps its blanks, while domains are trimmed, lowercased and merged.
  expect(config).toEqual({
    ...SESSION,
    envId: "e2",
    fingerprint: { seed: NOW, platform: "windows", timezone: "", locale: "de" },
    popEndpoint: { host: "pop.example", port: 443 },
    token: "pt",
    proxyTokenExpiresAt: "2025-06-02T08:50:00.000Z",
    accountId: "browser-member",
    companyId: "c1",
    storeInfo: {
      storeName: "Acme",
      platform: "e2",
      site: "de",
      location: "Germany",
      ip: "203.0.113.7",
      accountId: "browser-member",
      companyId: "c1",
      maskedAccount: "ab***fg",
      currentUser: { id: "browser-member", name: "Annie" },
      credentials: { username: "abcdefg", password: " blanks count " },
    },
    allowedDomains: new Set(["shop.example"]),
    resolvedPlugins: [],
    pluginConfigurationFailures: [],
    pluginInputIndices: {},
    pluginRuleFiles: [],
    pluginAutofill: [],
    passkeys: [whole],
  });
  expect(["abcd", "@abcde"].map(maskAccount)).toEqual(["abcd", "@a***de"]);
});

test("a configuration is refused without its token or address, and for another company or an unsafe one", () => {
  const company = "launch-config company identity is missing or inconsistent";
  expect(() => parse({}, "c2")).toThrow(company);
  // With no company to compare, the id itself is judged: missing, a reserved Windows device name,
  // or holding separators or dots unfit for a folder. The blank token shows that the company is
  // checked first.
  for (const workspaceId of [undefined, "con", "COM1.x", "a/b", "..", "a.", "a,b"]) {
    expect(() => parse({ identity: { workspaceId }, proxyToken: "" }, null)).toThrow(company);
  }
  // Both are missing here, and the token is the one reported.
  expect(() => parse({ proxyToken: " ", popEndpoint: null })).toThrow("launch-config 缺少 proxyToken");
  expect(() => parse({ popEndpoint: { port: 1 } })).toThrow("launch-config 缺少 popEndpoint.host");
});

// A readable explicit time wins even over a claim from 1970. "soon" can't be parsed, so the claim
// of 60 seconds gives 08:01. 1e300 seconds lies beyond what a Date can hold, which leaves the
// default.
test.each([
  [{ exp: 1 }, "2025-06-02T10:00:00Z", "2025-06-02T10:00:00.000Z"],
  [{ exp: NOW / 1000 + 60 }, "soon", "2025-06-02T08:01:00.000Z"],
  [{ exp: 1e300 }, undefined, "2025-06-02T08:50:00.000Z"],
])("a token with %j that is said to end at %s ends at %s", (claims, explicit, expiry) => {
  // Only the middle segment carries data; the plain words around it have no part in the result.
  const token = `head.${Buffer.from(JSON.stringify(claims)).toString("base64url")}.signature`;
  expect(resolveProxyTokenExpiry(token, explicit, NOW)).toBe(expiry);
});

/**
 * Extension ids in Chrome are 32 letters from a to p, so a repeated letter within that range gives
 * each plugin a valid one of its own.
 */
function entry(letter: string, fields: object = {}, downloadUrl = "https://plugins.example/a") {
  return {
    pluginId: letter,
    name: letter,
    actualVersion: "1.0",
    versionId: "v1",
    extensionId: letter.repeat(32),
    package: { archiveId: "a1", format: "crx3", sha256: "0".repeat(64), sizeBytes: 1, downloadUrl },
    ...fields,
  };
}

test("faulty plugins are named as well as they can be, and two with one id both fail", () => {
  const config = parse({
    plugins: [
      entry("a"),
      entry("b", { extensionId: "a".repeat(32) }),
      entry("c", { name: "\n" }, "http://plugins.example/c"),
      entry("d"),
      entry("e"),
      { pluginId: "e" },
      entry("f", { extensionId: KORVANE_BROWSER_EXTENSION_ID }),
      entry("g", { pluginId: "../g" }),
      null,
    ],
  });
  // Indices are positions in the input, not among the survivors: "d" stays 3 although it is the
  // only one left.
  expect(config.pluginInputIndices).toEqual({ d: 3 });
  // An unusable id is left out, and a blank name is replaced by the position counted from 1, so
  // index 2 reads "Plugin 3".
  expect(config.pluginConfigurationFailures.map((each) => [each.inputIndex, each.pluginId, each.displayName])).toEqual([
    [0, "a", "a"],
    [1, "b", "b"],
    [2, "c", "Plugin 3"],
    [4, "e", "e"],
    [5, "e", "Plugin 6"],
    [6, "f", "f"],
    [7, undefined, "g"],
    [8, undefined, "Plugin 9"],
  ]);
  // A value that isn't a list counts as one faulty plugin.
  expect(parse({ plugins: "a" }).pluginConfigurationFailures).toMatchObject([{ displayName: "Plugin 1" }]);
});

test("a plugin's account is handed on only with enabled password rules, which count for that plugin", () => {
  const surface = { id: "1", frame: "top", origins: ["https://a.example"], paths: ["/"], regionSelector: "form" };
  const selectors = { username: "#user", password: "#pass" };
  // Names another plugin on purpose: the results below are listed under the id of the entry that
  // carries the rules.
  const head = { schemaVersion: 1, pluginId: "other" };
  const rules = { ...head, enabled: true, loginMode: "password", surfaces: [{ ...surface, selectors }] };
  const sms = { ...head, enabled: false, loginMode: "sms", manualReason: "By text message", surfaces: [surface] };
  const credentials = { status: "configured", loginAccount: "ann", loginPassword: "secret" };
  const { pluginAutofill, pluginRuleFiles } = parse({
    plugins: [
      entry("a", { autofillRules: rules, credentials }),
      entry("b", { autofillRules: sms, credentials }),
      entry("c", { autofillRules: rules, credentials: { ...credentials, status: "missing" } }),
      entry("d", { autofillRules: rules, credentials, pluginId: "Not_A_Rule_Id" }),
      entry("e", { autofillRules: { ...rules, surfaces: [] }, credentials }),
    ],
  });
  expect(pluginAutofill).toEqual([
    { pluginId: "a", enabled: true, credentials: { username: "ann", password: "secret" } },
    ...["b", "c", "Not_A_Rule_Id", "e"].map((pluginId) => ({ pluginId, enabled: false, credentials: null })),
  ]);
  // "c" keeps its enabled rules though its account is missing, as the two are judged apart. "d"
  // has an id unfit for rules and "e" has no surfaces, so neither gets a file.
  expect(pluginRuleFiles.map(({ pluginId, enabled }) => `${pluginId} ${enabled}`)).toEqual([
    "a true",
    "b false",
    "c true",
  ]);
});
