import { createHash } from "node:crypto";
import type { Application, ApplicationSkill, ApplicationTemplate, ApplicationTool } from "./state.ts";

/** By their codes, in the order of the App Store's list. */
export function acmeApplications(): Record<string, Application> {
  const channel = { appType: "channel", bizCategory: "ecommerce-channel" };
  const composio = { appType: "tool", bizCategory: "productivity-tool", authProvider: "composio" } as const;
  return {
    AMAZON_VC: application("1", "Vendor Central", "Purchase orders, invoices and sales of your vendor accounts.", {
      ...channel,
      introduction: "## Vendor Central\n\nAsk about purchase orders and sales, and let Korvane prepare confirmations.",
      introImages: ["Purchase orders", "Sales by product"],
      tools: [
        tool("vc_list_orders", "List purchase orders", "Lists the purchase orders of a period.", "read", "authorized"),
        tool("vc_sales", "Query sales", "Sales and units, by product and day.", "read", "authorized"),
        tool("vc_confirm_order", "Confirm an order", "Accepts or rejects an order's lines.", "write", "unauthorized"),
      ],
      skills: [
        skill("vc-order-review", "Purchase order review", "Finds the open purchase orders that stock can't cover."),
        skill("vc-chargeback-check", "Chargeback check", "Groups chargebacks by cause and names those to dispute."),
      ],
      templates: [
        template("vendor-sales", "Vendor sales", "Sales, units and margin by week."),
        template("vendor-inventory", "Vendor inventory", "Units in stock and on order, by product."),
      ],
    }),
    AMAZON_ADS: application("2", "Amazon Ads", "Campaigns, budgets and search terms.", {
      ...channel,
      bizCategory: "marketing-ads",
      templates: [
        template("ads-campaigns", "Campaign performance", "Spend, sales and cost of sales for each campaign."),
        template("ads-search-terms", "Search terms", "The terms that sell, and those that only cost."),
      ],
    }),
    AMAZON_SC: application("3", "Seller Central", "Orders, listings and stock of your seller accounts.", channel),
    TIKTOK: application("4", "TikTok Shop", "Orders and products of your TikTok shops.", channel),
    LINGXING: application("5", "Lingxing ERP", "Stores and figures from your Lingxing account."),
    GMAIL: application("6", "Gmail", "Reads and drafts e-mail.", { ...composio, toolkitSlug: "gmail" }),
    FINANCE_MANAGER: application("7", "Finance", "Settlements, costs and profit."),
    SUPPLY_CHAIN_MANAGEMENT: application("8", "Supply chain", "Purchasing and shipments.", {
      userAppStatus: "comingsoon",
    }),
    PRODUCT_MANAGEMENT: application("9", "Products", "One catalogue for all stores.", { userAppStatus: "unactivated" }),
    NOTION: application("10", "Notion", "Searches and writes pages.", {
      ...composio,
      toolkitSlug: "notion",
      userAppStatus: "pending_authorization",
      skills: [skill("notion-meeting-notes", "Meeting notes", "Files a meeting's decisions as a page.")],
    }),
  };
}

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
  const authorization = { status, resourceCode: `tool:${toolCode}` };
  return { toolCode, toolName, description, operationType, authorization, category: null, iconKey: null };
}

function skill(skillCode: string, skillName: string, description: string): ApplicationSkill {
  const sha256 = createHash("sha256").update(`${skillName}\n${description}`).digest("hex");
  return { skillCode, skillName, description, sha256, category: "operations" };
}

function template(templateCode: string, templateName: string, description: string): ApplicationTemplate {
  const ordinary = { category: "sales", templateTag: ["Vendor"], thumbnailUrl: null, status: "active" };
  return { templateCode, templateName, description, ...ordinary };
}
