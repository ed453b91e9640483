/*
 * Checks the plain functions behind the template gallery, without drawing any component: selecting
 * in bulk, searching, labels and chip colours.
 */
import type { BoardTemplate } from "@korvane/protocol";
import { range } from "es-toolkit";
import { expect, test } from "vitest";
import { chipColourOf, createApplicationLabelLookup } from "./templateLabels.ts";
import { matchesTemplateSearch, selectAllShown } from "./templateSelection.ts";

/**
 * The end is left out: codes(40, 60) runs from "40" to "59".
 */
const codes = (from: number, to: number) => range(from, to).map(String);
/**
 * Only the code is filled in, as selectAllShown reads nothing else of a template.
 */
const shown = codes(40, 60).map((templateCode) => ({ templateCode }) as BoardTemplate);

test("ticking all that is shown stops at fifty, and unticking it keeps what the filters hide", () => {
  // 45 chosen and 20 shown share five codes, so together they make 60; the cut at fifty leaves "0"
  // to "49".
  expect(selectAllShown(codes(0, 45), shown, true)).toEqual(codes(0, 50));
  // "40" to "44" are both chosen and shown, so only they go.
  expect(selectAllShown(codes(0, 45), shown, false)).toEqual(codes(0, 40));
});

test("a search looks at name and description, whatever the case", () => {
  // The null description checks that a search doesn't stumble over a missing one.
  const template = { templateName: "Vendor Sales", description: null } as BoardTemplate;
  expect(["", " SALES ", "stock"].map((text) => matchesTemplateSearch(template, text))).toEqual([true, true, false]);
});

test("an application goes by its name, else by its code; equal labels have equal colours", () => {
  const labelOf = createApplicationLabelLookup([{ appCode: "AMAZON_VC", appName: "Vendor Central" }]);
  // "AMAZON_ADS" isn't among the scopes and falls back to its title-cased code.
  expect(["AMAZON_VC", "AMAZON_ADS", "Other"].map(labelOf)).toEqual(["Vendor Central", "Amazon Ads", "Other"]);
  expect(chipColourOf("Sales")).toBe(chipColourOf("Sales"));
  // A long label outside ASCII makes the hash overflow; it must still come out as a valid index.
  expect(chipColourOf("销售额与利润的长标签")).toMatch(/^bg-tag-/);
});
