/*
 * Tests what happens to a pack between the answer's bytes and the choice of a route: reading a
 * bounded body, checking rules and digest, normalizing names and finding the rule for a host. The
 * functions are called directly, without a server. Refusals are told apart by the error's code, so
 * a pack refused for another reason than the expected one fails its test.
 */
import { createHash } from "node:crypto";
import { expect, test, vi } from "vitest";
import { normalizeRoutingDomain } from "./normalizeRoutingDomain.ts";
import { readBoundedJson } from "./readBoundedJson.ts";
import { resolveTrafficRoute } from "./resolveTrafficRoute.ts";
import { makePack, makeRule } from "./routingPack.fixture.ts";
import { validateRoutingPack } from "./validateRoutingPack.ts";

test("names are compared in lower-case ASCII, and addresses are no names", () => {
  // 1688.com has a label of digits only, but not at its end, so it stays a name.
  const names = ["Example.COM.", "bücher.example", "xn--bcher-kva.example", "1688.com"];
  const normalized = ["example.com", "xn--bcher-kva.example", "xn--bcher-kva.example", "1688.com"];
  expect(names.map(normalizeRoutingDomain)).toEqual(normalized);
  // Three of these are spellings of one IPv4 address: 2130706433 is 0x7f000001, which is
  // 127.0.0.1. Conversion brings them to the dotted form, where isIP() finds them.
  const addresses = ["127.0.0.1", "0x7f.1", "2130706433", "[::1]"];
  // The blank and the newline must be refused, not trimmed away. The 64 letters are one more than
  // a label may have.
  const malformed = ["", " a.com", "a.com\n", "a..com", "-a.com", "a_b.com", "xn--a.com", `${"a".repeat(64)}.com`];
  expect([...addresses, ...malformed].filter(normalizeRoutingDomain)).toEqual([]);
});

test("an exact rule decides before the longest suffix, and all else goes through the point of presence", () => {
  const exact = makeRule("a.example.com", { type: "DOMAIN", action: "PROXY" });
  const rules = [makeRule("example.com"), exact, makeRule("pay.example.com", { action: "PROXY" })];
  const { config } = validateRoutingPack(makePack(rules));
  // Action and rule id for each host. The DOMAIN rule fits a.example.com alone, so b.a.example.com
  // is shortened label by label until the suffix example.com is found.
  const expected = {
    "Example.COM.": "DIRECT s:example.com",
    "a.example.com": "PROXY d:a.example.com",
    "b.a.example.com": "DIRECT s:example.com",
    "x.pay.example.com": "PROXY s:pay.example.com",
    "notexample.com": "PROXY null",
    "example.com.evil.test": "PROXY null",
  };
  // The copy has no index yet.
  for (const given of [config, { ...config }]) {
    // String() is needed for the null id, which join() would otherwise turn into nothing.
    const decide = (host: string) => Object.values(resolveTrafficRoute(given, host)).map(String).join(" ");
    expect(Object.keys(expected).map(decide)).toEqual(Object.values(expected));
  }
});

test("the digest is that of the rules sorted by id, with their keys in a fixed order", () => {
  // The hyphen comes before the dot in character order, so a-b.com precedes a.com.
  const sorted = ["a-b.com", "a.com", ...Array.from({ length: 1200 }, (_, index) => `b${1000 + index}.com`)];
  const written = sorted.map(
    (value) => `{"id":"s:${value}","type":"DOMAIN_SUFFIX","value":"${value}","action":"DIRECT"}`,
  );
  // Written out by hand, so that a change to the order of keys or to the spacing shows. The
  // template joins the array with commas.
  const sha256 = createHash("sha256").update(`{"defaultAction":"PROXY","rules":[${written}]}`).digest("hex");
  const rules = sorted.map((value) => makeRule(value)).reverse();
  // The rules are given in reverse and stay so in the config; sorting serves only the digest and
  // the index.
  expect(validateRoutingPack({ ...makePack(), rules, sha256 }).config.rules).toEqual(rules);
  expect(makePack().sha256).toBe("27fbe0dea09e80c9ee861b49e5658ace4199c992350ef0cd09128cd10958cf84");
});

test.each([
  ["the id of another type", makePack([makeRule("a.com", { id: "d:a.com" })]), "INVALID_RULE"],
  ["a name that isn't normalized", makePack([makeRule("Example.com")]), "INVALID_RULE"],
  ["one id twice", makePack([makeRule("a.com"), makeRule("a.com", { action: "PROXY" })]), "INVALID_RULE"],
  ["a rule put in later", { ...makePack(), rules: [makeRule("a.com")] }, "INVALID_DIGEST"],
  ["an address", makePack([makeRule("10.0.0.1")]), "SCHEMA_PARSE_FAILED"],
  ["an unknown road", makePack([Object.assign(makeRule("a.com"), { action: "direct" })]), "SCHEMA_PARSE_FAILED"],
  ["nothing for a rule", { ...makePack(), rules: [null] }, "SCHEMA_PARSE_FAILED"],
  ["an extra key", { ...makePack(), extra: 1 }, "SCHEMA_PARSE_FAILED"],
  ["an extra key in a rule", makePack([Object.assign(makeRule("a.com"), { extra: 1 })]), "SCHEMA_PARSE_FAILED"],
  ["DIRECT as its default", { ...makePack(), defaultAction: "DIRECT" }, "SCHEMA_PARSE_FAILED"],
  ["too many rules", { ...makePack(), rules: Array(50_001).fill(makeRule("a.com")) }, "SCHEMA_PARSE_FAILED"],
])("a pack with %s is refused", (_what, pack, code) => {
  expect(() => validateRoutingPack(pack)).toThrow(expect.objectContaining({ code }));
});

// The second row is refused for the 11 bytes it announces against a limit of 10. The third
// announces nothing and is stopped at its third chunk of 4 bytes, when 12 have come.
test.each([
  [{ "content-type": "text/plain" }, "INVALID_CONTENT_TYPE"],
  [{ "content-type": "Application/JSON ;x", "content-length": "11" }, "RESPONSE_TOO_LARGE"],
  [{ "content-type": "application/json" }, "RESPONSE_TOO_LARGE"],
])("an endless answer with %j is dropped", async (headers, code) => {
  const cancel = vi.fn();
  const body = new ReadableStream({
    pull: (stream) => stream.enqueue(new Uint8Array(4)),
    cancel,
  });
  const reading = readBoundedJson(new Response(body, { headers }), 10, new AbortController().signal);
  await expect(reading).rejects.toMatchObject({ code });
  expect(cancel).toHaveBeenCalledOnce();
});
