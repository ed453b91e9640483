/*
 * Supplies tools that behave like outside services without reaching any. Each one pauses as a
 * service would and then returns data made from its own arguments. The search runs without an
 * approval, whereas the campaign and listing tools describe an operation that has to be allowed.
 * Texts follow the interface language of the run's preferences.
 */
import { nonBlankText, openRecord } from "@korvane/protocol";
import { toBeAllowed } from "../conversation/tools/leave.ts";
import { defineTool, operationOn, type Tool } from "../conversation/tools/Tool.ts";
import { dataServiceTools } from "./dataService/dataServiceTools.ts";
import { inLanguageOf } from "./inBothLanguages.ts";
import { listingPricesTool } from "./listingPrices.ts";

/** A remote tool's key is SERVICE:PROVIDER#TOOL. The pages have a label for this one. */
export const UPDATE_CAMPAIGN = "dunmere:amazon-ads#amazonAdsSpCampaignsUpdate";

/**
 * Shared by the search, the campaign change and the listing prices, so all three take equally
 * long.
 */
const SERVICE_PAUSE_MS = 600;

/** The tools whose outside services aren't connected. Approvals and records around them are real; the effects aren't. */
export const playedServiceTools = (): Tool[] => [
  ...dataServiceTools(),
  defineTool({
    name: "web_search",
    resultOrigin: "found",
    description: "Searches the web.",
    args: openRecord({ query: nonBlankText }),
    // Returns no operation, only work, so there is nothing for the user to allow.
    prepare({ query }, { run }) {
      const say = inLanguageOf(run);
      return {
        async work() {
          await run.services.surroundings.pause(SERVICE_PAUSE_MS, run.signal);
          // The query is repeated in each title, which makes results of different searches
          // distinguishable. The links count from 1.
          const results = [
            say("Market report", "市场报告"),
            say("Seller's guide", "卖家指南"),
            say("Price trends", "价格走势"),
          ].map((kind, index) => ({
            title: `${kind}: ${query}`,
            url: `https://example.com/results/${index + 1}`,
            snippet: say("A sample result.", "这是一条示例结果。"),
          }));
          return { ok: true, data: { query, results } };
        },
      };
    },
  }),
];

/** Likewise, but reached through `tool_action`. */
export const playedRemoteTools = (): Tool[] => [
  defineTool({
    name: UPDATE_CAMPAIGN,
    description: "Changes the daily budget of an advertising campaign.",
    args: openRecord({ campaignName: nonBlankText, oldBudget: nonBlankText, newBudget: nonBlankText }),
    // Builds the approval's preview from the arguments alone. The old budget is what the caller
    // claims, as no campaign is looked up.
    prepare({ campaignName, oldBudget, newBudget }, scope) {
      const { run } = scope;
      const say = inLanguageOf(run);
      return {
        operation: toBeAllowed(
          "useService",
          run,
          operationOn(say(`Change the budget of “${campaignName}”`, `修改“${campaignName}”的预算`), campaignName, [
            ["field", say("Field", "字段"), say("Daily budget", "每日预算")],
            ["oldValue", say("Old value", "原值"), oldBudget],
            ["newValue", say("New value", "新值"), newBudget],
          ]),
        ),
        async work() {
          await run.services.surroundings.pause(SERVICE_PAUSE_MS, run.signal);
          // Reports the new budget as set although nothing is stored, so a later call can't read
          // it back.
          return { ok: true, data: { toolExecutionStatus: "succeeded", campaignName, budget: newBudget } };
        },
      };
    },
  }),
  listingPricesTool(SERVICE_PAUSE_MS),
];
