/*
 * Builds the applications of the seed, each with its texts and, for some, tools, skills and
 * templates. acmeApplications holds the content, and the small builders below it fill in whatever
 * the entries have in common, so that an entry names just what sets it apart. Texts that depend on
 * the language go through `say`, which is handed an English and a Chinese wording; names such as
 * "Gmail" are passed as they are. Nothing is kept between calls: each call makes new records.
 */
import { createHash } from "node:crypto";
import type { Reader } from "./reader.ts";
import type { Application, ApplicationSkill, ApplicationTemplate, ApplicationTool } from "./state.ts";

/** By their codes, in the order of the App Store's list. */
export function acmeApplications(say: Reader["say"]): Record<string, Application> {
  // Spread first where an entry differs, so that later keys win: Amazon Ads takes the appType from
  // here but sets its own bizCategory.
  const channel = { appType: "channel", bizCategory: "ecommerce-channel" };
  // Gmail and Notion share these and add their own toolkitSlug; for the other applications both
  // authProvider and toolkitSlug stay null. `as const` keeps the values as literal types instead
  // of plain strings.
  const composio = { appType: "tool", bizCategory: "productivity-tool", authProvider: "composio" } as const;
  // The order of the keys is the order of the list, which holds because none of them looks like a
  // whole number: keys such as "1" would be moved to the front and sorted. The accounts in
  // accountSeed.ts name their application by the same codes, so a code that changes here must
  // change there too.
  return {
    AMAZON_VC: application(
      "1",
      "Vendor Central",
      say("Purchase orders, invoices and sales of your vendor accounts.", "供应商账号的采购订单、发票和销售。"),
      {
        ...channel,
        introduction: say(
          "## Vendor Central\n\nAsk about purchase orders and sales, and let Korvane prepare confirmations.",
          "## Vendor Central\n\n可以询问采购订单和销售情况，并让 Korvane 准备订单确认。",
        ),
        introImages: [say("Purchase orders", "采购订单"), say("Sales by product", "按商品的销售")],
        tools: [
          tool(
            "vc_list_orders",
            say("List purchase orders", "列出采购订单"),
            say("Lists the purchase orders of a period.", "列出某段时间的采购订单。"),
            "read",
            "authorized",
          ),
          tool(
            "vc_sales",
            say("Query sales", "查询销售"),
            say("Sales and units, by product and day.", "按商品和日期的销售额与件数。"),
            "read",
            "authorized",
          ),
          tool(
            "vc_confirm_order",
            say("Confirm an order", "确认订单"),
            say("Accepts or rejects an order's lines.", "接受或拒绝订单中的商品行。"),
            "write",
            "unauthorized",
          ),
        ],
        skills: [
          skill(
            "vc-order-review",
            say("Purchase order review", "采购订单检查"),
            say("Finds the open purchase orders that stock can't cover.", "找出库存不足以满足的未结采购订单。"),
          ),
          skill(
            "vc-chargeback-check",
            say("Chargeback check", "扣款检查"),
            say("Groups chargebacks by cause and names those to dispute.", "按原因归类扣款，并指出值得申诉的部分。"),
          ),
        ],
        templates: [
          template(
            "vendor-sales",
            say("Vendor sales", "供应商销售"),
            say("Sales, units and margin by week.", "按周的销售额、件数和利润。"),
          ),
          template(
            "vendor-inventory",
            say("Vendor inventory", "供应商库存"),
            say("Units in stock and on order, by product.", "各商品的在库和在途件数。"),
          ),
        ],
      },
    ),
    AMAZON_ADS: application(
      "2",
      "Amazon Ads",
      say("Campaigns, budgets and search terms.", "广告活动、预算和搜索词。"),
      {
        ...channel,
        bizCategory: "marketing-ads",
        templates: [
          template(
            "ads-campaigns",
            say("Campaign performance", "广告活动表现"),
            say("Spend, sales and cost of sales for each campaign.", "各广告活动的花费、销售额和花费占比。"),
          ),
          template(
            "ads-search-terms",
            say("Search terms", "搜索词"),
            say("The terms that sell, and those that only cost.", "哪些搜索词带来订单，哪些只有花费。"),
          ),
        ],
      },
    ),
    AMAZON_SC: application(
      "3",
      "Seller Central",
      say("Orders, listings and stock of your seller accounts.", "卖家账号的订单、商品和库存。"),
      channel,
    ),
    TIKTOK: application(
      "4",
      "TikTok Shop",
      say("Orders and products of your TikTok shops.", "TikTok 店铺的订单和商品。"),
      channel,
    ),
    LINGXING: application(
      "5",
      "Lingxing ERP",
      say("Stores and figures from your Lingxing account.", "领星账号中的店铺和数据。"),
    ),
    GMAIL: application("6", "Gmail", say("Reads and drafts e-mail.", "阅读邮件并起草回复。"), {
      ...composio,
      toolkitSlug: "gmail",
    }),
    FINANCE_MANAGER: application(
      "7",
      say("Finance", "财务"),
      say("Settlements, costs and profit.", "结算、成本和利润。"),
    ),
    SUPPLY_CHAIN_MANAGEMENT: application(
      "8",
      say("Supply chain", "供应链"),
      say("Purchasing and shipments.", "采购和发货。"),
      {
        userAppStatus: "comingsoon",
      },
    ),
    PRODUCT_MANAGEMENT: application(
      "9",
      say("Products", "商品"),
      say("One catalogue for all stores.", "所有店铺共用一份商品目录。"),
      { userAppStatus: "unactivated" },
    ),
    NOTION: application("10", "Notion", say("Searches and writes pages.", "搜索和撰写页面。"), {
      ...composio,
      toolkitSlug: "notion",
      userAppStatus: "pending_authorization",
      skills: [
        skill(
          "notion-meeting-notes",
          say("Meeting notes", "会议纪要"),
          say("Files a meeting's decisions as a page.", "把会议决定整理成页面。"),
        ),
      ],
    }),
  };
}

/**
 * The summary serves as the description too, unless `rest` brings another. `rest` comes last and
 * replaces whole values, so a given list of tools isn't joined to the default one. Finance passes
 * nothing and stays an authorized "erp" application without tools; Supply chain changes its
 * userAppStatus alone.
 */
function application(appId: string, appName: string, summary: string, rest: Partial<Application> = {}): Application {
  return {
    appId,
    appName,
    summary,
    description: summary,
    introduction: null,
    introImages: [],
    appType: "erp",
    bizCategory: "erp",
    authProvider: null,
    toolkitSlug: null,
    userAppStatus: "authorized",
    tools: [],
    skills: [],
    templates: [],
    ...rest,
  };
}

function tool(
  toolCode: string,
  toolName: string,
  description: string,
  operationType: ApplicationTool["operationType"],
  status: ApplicationTool["authorization"]["status"],
): ApplicationTool {
  // The resource code is derived from the tool's own: "vc_sales" gives "tool:vc_sales".
  const authorization = { status, resourceCode: `tool:${toolCode}` };
  return { toolCode, toolName, description, operationType, authorization, category: null, iconKey: null };
}

function skill(skillCode: string, skillName: string, description: string): ApplicationSkill {
  // The digest covers the name and the description as shown, not the code, so the same wording
  // gives the same digest at each start and another wording gives another. The line break marks
  // where the name ends: without it, text moved from one to the other could leave the digest
  // unchanged.
  const sha256 = createHash("sha256").update(`${skillName}\n${description}`).digest("hex");
  return { skillCode, skillName, description, sha256, category: "operations" };
}

function template(templateCode: string, templateName: string, description: string): ApplicationTemplate {
  // The same for every template, and made anew at each call, so that no two templates share one
  // templateTag list. One that needs another value needs another parameter.
  const ordinary = { category: "sales", templateTag: ["Vendor"], thumbnailUrl: null, status: "active" };
  return { templateCode, templateName, description, ...ordinary };
}
