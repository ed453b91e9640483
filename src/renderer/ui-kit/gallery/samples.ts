/*
 * Builds the option lists and the long text that several gallery sections share. These are
 * functions, so the language is read at the call and each caller gets fresh arrays.
 */
import type { SelectOption } from "../select/SelectOption.ts";
import { say } from "./say.ts";

export const longText = () =>
  say(
    "Pause every campaign of the northern warehouse whose advertising cost stays above 35% for two weeks",
    "暂停北方仓库中广告成本连续两周高于百分之三十五的所有广告活动，并通知对应的店铺负责人",
  );

/**
 * Order and values both matter to callers: the overlay samples take the first four, and pickers
 * name entries such as "de" and "long" as defaults.
 */
export const countries = (): SelectOption[] => [
  { value: "us", label: say("United States", "美国") },
  { value: "de", label: say("Germany", "德国") },
  { value: "mx", label: say("Mexico", "墨西哥"), disabled: true },
  { value: "jp", label: say("Japan", "日本") },
  { value: "uk", label: say("United Kingdom", "英国") },
  { value: "fr", label: say("France", "法国") },
  { value: "it", label: say("Italy", "意大利") },
  { value: "es", label: say("Spain", "西班牙") },
  { value: "ca", label: say("Canada", "加拿大") },
  { value: "long", label: longText() },
];

/**
 * Values count from 0 and labels from 1: `stores(20)` runs from "s0", Store 1, to "s19", Store 20.
 */
export const stores = (count: number): SelectOption[] =>
  Array.from({ length: count }, (_, index) => ({ value: `s${index}`, label: `${say("Store", "店铺")} ${index + 1}` }));

/**
 * Leaves sit at depths one, two and three. Values are unique across the whole tree, so a bare
 * value identifies one node.
 */
export const regions = () => [
  {
    value: "europe",
    label: say("Europe", "欧洲"),
    children: [
      {
        value: "de",
        label: say("Germany", "德国"),
        children: [
          { value: "oakfold", label: "Oakfold" },
          { value: "lumen", label: "Lumen Outlet" },
        ],
      },
      { value: "fr", label: say("France", "法国") },
      { value: "it", label: say("Italy", "意大利"), disabled: true },
    ],
  },
  {
    value: "america",
    label: say("America", "美洲"),
    children: [
      { value: "us", label: say("United States", "美国") },
      { value: "ca", label: say("Canada", "加拿大") },
    ],
  },
  { value: "jp", label: say("Japan", "日本") },
];
