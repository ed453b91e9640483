import { cjk } from "@streamdown/cjk";
import { defaultRemarkPlugins, type StreamdownProps } from "streamdown";
import { keepFigures } from "./keepFigures.ts";
import { timesSigns } from "./timesSigns.ts";

type Steps = NonNullable<StreamdownProps["remarkPlugins"]>;

/** A single "~" is for ranges, as in "3~5 days". Only two strike text through. */
const strikethrough = { singleTilde: false };
const [tablesAndMore] = defaultRemarkPlugins.gfm as unknown as [Steps[number]];
const [linksInChinese, strikethroughInChinese] = cjk.remarkPluginsAfter as Steps;

/** What Markdown can say beyond its first standard. */
export const extendedSyntax = [
  [tablesAndMore, strikethrough],
  ...Object.values({ ...defaultRemarkPlugins, gfm: undefined }).filter((step) => step !== undefined),
  timesSigns,
  keepFigures,
] as Steps;

/** The same in Chinese text, which has no spaces around its marks. */
export const chineseSyntax: typeof cjk = {
  ...cjk,
  remarkPluginsAfter: [linksInChinese, [strikethroughInChinese, strikethrough]] as typeof cjk.remarkPluginsAfter,
};
