import type { Dataset } from "./state.ts";

const DAY_MS = 86_400_000;
const SUBJECTS = ["广告活动", "广告组", "搜索词", "投放商品", "预算"];
const SPANS = ["小时报表", "日报表", "周报表", "月报表", "归因明细"];

/** 25 of Amazon Ads, and two of Vendor Central. */
export function acmeDatasets(now: number): Dataset[] {
  const ads = SUBJECTS.flatMap((subject) => SPANS.map((span) => `${subject}${span}`));
  return [
    ...ads.map((name, index) => dataset("AMAZON_ADS", `ads-${index + 1}`, name, "advertising", index)),
    dataset("AMAZON_VC", "vc-1", "采购订单", "sales", 0),
    dataset("AMAZON_VC", "vc-2", "退款与扣款", "finance", 1),
  ];

  function dataset(appCode: string, code: string, name: string, category: string, index: number): Dataset {
    return {
      appCode,
      urn: `urn:dataset:${code}`,
      name,
      category,
      loadCount: index + 3,
      metricCount: (index * 7) % 12,
      // In another order than their names and sizes.
      updatedAt: new Date(now - ((index * 11) % 25) * DAY_MS).toISOString(),
      // The newest has no size yet.
      bytes: index === 0 ? null : 1536 * 4 ** (index % 12),
    };
  }
}
