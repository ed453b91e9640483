/*
 * Checks that CSV and TSV keep signed amounts as numbers, while cells that a spreadsheet could run
 * come out as harmless text formulas.
 */
import { expect, test } from "vitest";
import { tableText } from "./tableText.ts";

test("amounts below zero stay numbers in a copied table, and what could be a formula doesn't run", () => {
  const table = [
    ["Month", "Refunds", "Growth"],
    ["11", "-1,234.50", "-5%"],
    ["12", "-¥46.24", "+12.5%"],
    ["1", "-", ""],
    ["=1+1", "-1+cmd|x", "+4930123456"],
  ];
  expect(tableText("csv", table).split("\n").slice(1)).toEqual([
    '11,"-1,234.50",-5%',
    "12,-¥46.24,+12.5%",
    "1,-,",
    '"=""=1+1""","=""-1+cmd|x""","=""+4930123456"""',
  ]);
  expect(tableText("tsv", table).split("\n")[1]).toBe("11\t-1,234.50\t-5%");
  // Each begins like an amount and goes on as a call behind a separator, line break or quote.
  const formulas = ["-1,5+cmd|x", "-5\n+cmd|x", "+5%\n+cmd|x", '-1"+cmd|x', "-5\t+cmd|x"];
  for (const format of ["csv", "tsv"] as const) {
    expect(formulas.filter((cell) => !/^"?=("")?"/.test(tableText(format, [[cell]])))).toEqual([]);
  }
});
