/*
 * Supplies the chat sentences, icons and subject summarizers for advertising calls that change
 * something or ask for bid advice. Small makers cover the repeated create and delete lines, and
 * everything passes through adsLine, which puts it in the "amazonAds" group. toolLineCatalog.ts
 * merges the record into its map, so the keys must be spelled as normalized tool names.
 */
import { listFieldTexts, summarizePlacementBiddings, targetExpressions } from "../arguments/adsSummarizers.ts";
import { firstText } from "../arguments/summarizers.ts";
import { linesOfGroup, type ToolLineEntry } from "./ToolLineEntry.ts";
import { actionCopy } from "./toolCopy.ts";
import { toolPresentationIcons } from "./toolPresentationIcons.ts";

const { ChartLineUpIcon, FilePlusIcon, PencilSimpleIcon, XIcon } = toolPresentationIcons;

const adsLine = linesOfGroup("amazonAds");
/**
 * Has no summarizer and no placeholder, so the sentence stands alone: 正在删除SP否定投放, then 已删除SP否定投放.
 */
const deletes = (what: string) => adsLine(XIcon, actionCopy(`删除${what}`));
/**
 * The subject argument only names the placeholder, while listKey says which argument holds the
 * keywords. For "SP关键词" the failed sentence is "创建SP关键词 {关键词}失败", and the keyword texts replace
 * the braces when the item is built.
 */
const createsKeywords = (what: string, subject: string, listKey: string) =>
  adsLine(FilePlusIcon, actionCopy(`创建${what}`, subject), listFieldTexts(listKey, "keywordText"));
/**
 * Works like createsKeywords, but the clauses under clausesKey are summed up as target
 * expressions.
 */
const createsTargets = (what: string, clausesKey: string) =>
  adsLine(FilePlusIcon, actionCopy(`创建${what}`, "target表达式"), targetExpressions(clausesKey));

/** The advertising operations that show as chips. Those that only list something are process lines. */
export const adsLines: Record<string, ToolLineEntry> = {
  getSpTargetBidRecommendations: adsLine(
    ChartLineUpIcon,
    actionCopy("查询竞价建议", "广告活动"),
    firstText("campaignName"),
  ),
  amazonAdsSpCampaignnegativekeywordsCreate: createsKeywords(
    "SP广告活动否定关键词",
    "否定关键词",
    "campaignNegativeKeywords",
  ),
  amazonAdsSpCampaignnegativekeywordsDelete: deletes("SP广告活动否定关键词"),
  amazonAdsSpCampaignnegativetargetsCreate: createsTargets("SP广告活动否定投放", "campaignNegativeTargetingClauses"),
  amazonAdsSpCampaignnegativetargetsDelete: deletes("SP广告活动否定投放"),
  amazonAdsSpCampaignsUpdate: adsLine(
    PencilSimpleIcon,
    actionCopy("更新SP广告活动", "广告活动"),
    listFieldTexts("campaigns", "name"),
  ),
  amazonAdsSpCampaignPlacementbiddingUpdate: adsLine(
    PencilSimpleIcon,
    actionCopy("更新SP广告活动位置出价", "投放位置与调价"),
    summarizePlacementBiddings,
  ),
  amazonAdsSpKeywordsCreate: createsKeywords("SP关键词", "关键词", "keywords"),
  amazonAdsSpKeywordsUpdate: adsLine(PencilSimpleIcon, actionCopy("更新SP关键词")),
  amazonAdsSpNegativekeywordsCreate: createsKeywords("SP否定关键词", "否定关键词", "negativeKeywords"),
  amazonAdsSpNegativekeywordsDelete: deletes("SP否定关键词"),
  amazonAdsSpNegativetargetsCreate: createsTargets("SP否定投放", "negativeTargetingClauses"),
  amazonAdsSpNegativetargetsDelete: deletes("SP否定投放"),
  amazonAdsSpTargetsCreate: createsTargets("SP投放", "targetingClauses"),
  amazonAdsSpTargetsUpdate: adsLine(
    PencilSimpleIcon,
    actionCopy("更新SP投放", "target表达式"),
    targetExpressions("targetingClauses"),
  ),
};
