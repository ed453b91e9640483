/** The one table of the played data service, and the metrics that are worked out from it. */
export const CAMPAIGN_TABLE = { table_id: "campaign_daily", labelCn: "广告活动日报", labelEn: "Campaigns by day" };

export const DIMENSIONS = [
  { id: "date", labelCn: "日期", labelEn: "Date", dataType: "text" },
  { id: "marketplace", labelCn: "站点", labelEn: "Marketplace", dataType: "text" },
  { id: "campaign_name", labelCn: "广告活动", labelEn: "Campaign", dataType: "text" },
];

const MEASURES = [
  { id: "campaign_ad_cost", labelCn: "广告花费", labelEn: "Ad cost", dataType: "real" },
  { id: "campaign_ad_sales", labelCn: "广告销售额", labelEn: "Ad sales", dataType: "real" },
  { id: "campaign_ad_orders", labelCn: "广告订单", labelEn: "Ad orders", dataType: "integer" },
  { id: "campaign_ad_clicks", labelCn: "广告点击", labelEn: "Ad clicks", dataType: "integer" },
];

export const COLUMNS = [...DIMENSIONS, ...MEASURES];

const ratio = (above: string, below: string) => `sum(campaign_ad_${above}) / sum(campaign_ad_${below})`;

export const METRICS = [
  ...MEASURES.map(({ id, labelCn, labelEn }) => ({ id, labelCn, labelEn, formula: `sum(${id})` })),
  { id: "campaign_ad_cpc", labelCn: "平均 CPC", labelEn: "Cost per click", formula: ratio("cost", "clicks") },
  { id: "campaign_ad_cpa", labelCn: "平均 CPA", labelEn: "Cost per order", formula: ratio("cost", "orders") },
  { id: "campaign_ad_acos", labelCn: "ACOS", labelEn: "Ad cost of sales", formula: ratio("cost", "sales") },
  { id: "campaign_ad_roas", labelCn: "ROAS", labelEn: "Return on ad spend", formula: ratio("sales", "cost") },
];
