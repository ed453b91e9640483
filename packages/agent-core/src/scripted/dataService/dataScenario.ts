import { answer, call, remark, type Scenario } from "../Scene.ts";

const QUESTION = {
  metrics: ["campaign_ad_cost", "campaign_ad_sales", "campaign_ad_orders", "campaign_ad_acos"],
  dimensions: ["date", "marketplace", "campaign_name"],
};

/** A query with more rows than its preview holds, so that they go into a file. */
export const data: Scenario = ({ results, say }) => {
  const failed = results.find(({ ok }) => !ok);
  if (failed) return [answer(say(`I got no figures. ${failed.errorText}`, `没能取到数据。${failed.errorText}`))];
  if (results.length === 0) return [call("dunmere_list_metrics", { domain: "advertising" })];
  if (results.length === 1) {
    return [
      remark(say("I'll get each campaign's figures, day by day.", "我来按天查询每个广告活动的数据。")),
      call("dunmere_metric_query", { metric: QUESTION }),
    ];
  }
  return [
    answer(
      say(
        "The table has thirty days of every campaign. _These are sample figures._",
        "表格包含每个广告活动近三十天的数据。_以上为示例数据。_",
      ),
    ),
  ];
};
