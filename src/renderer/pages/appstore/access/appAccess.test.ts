import { expect, test } from "vitest";
import {
  type AppAccessInput,
  buildActivationPath,
  classifyEnterpriseApp,
  MANAGE_APP_MARKET,
  MANAGE_MY_APPS,
  resolveAppAccess,
} from "./appAccess.ts";

const [MARKET, MINE] = [[MANAGE_APP_MARKET], [MANAGE_MY_APPS]];
const BOTH = [...MARKET, ...MINE];

// Kind, status, rights, pages ("menu": the business menus name the application, but no page of it);
// then the action, and which of accounts, introduction, page banner and account notice are shown.
test.each<[AppAccessInput["kind"], AppAccessInput["status"], string[], "page" | "menu" | "none", string, string]>([
  ["account-erp", "authorized", [], "page", "open", "accounts"],
  ["account-erp", "authorized", [], "menu", "none", "accounts"],
  ["account-erp", "authorized", BOTH, "none", "none", "accounts banner"],
  ["account-erp", "unactivated", MARKET, "none", "activate", "introduction"],
  ["account-erp", "unactivated", MINE, "page", "contact-activation", "introduction notice"],
  ["account-erp", "pending_authorization", MINE, "none", "none", "accounts notice"],
  ["account-erp", "pending_authorization", MARKET, "none", "contact-authorization", "introduction"],
  ["account-erp", "comingsoon", BOTH, "page", "none", "introduction"],
  ["account-only", "authorized", [], "page", "none", "accounts"],
  ["account-only", "unactivated", BOTH, "none", "activate", "introduction"],
  ["erp-only", "authorized", [], "page", "open", "introduction"],
  ["erp-only", "authorized", [], "none", "none", "introduction banner"],
  ["erp-only", "pending_authorization", MINE, "none", "none", "introduction banner"],
  ["erp-only", "pending_authorization", [], "none", "contact-authorization", "introduction"],
  ["unknown", "authorized", BOTH, "page", "none", "introduction"],
  ["unknown", "unactivated", BOTH, "none", "none", "introduction"],
])("%s, %s, with the rights %j and %s in the menus: %s, %s", (kind, status, resourceCodes, pages, action, shown) => {
  const view = resolveAppAccess({ kind, status, resourceCodes, hasApp: pages !== "none", hasPage: pages === "page" });
  const parts = {
    accounts: view.showAccounts,
    introduction: view.showIntroduction,
    banner: view.showPagePermissionBanner,
    notice: view.showAccountNotice,
  };
  const shownParts = Object.entries(parts).flatMap(([name, isShown]) => (isShown ? name : []));
  expect([view.action, shownParts.join(" ")]).toEqual([action, shown]);
});

test("the provider decides an application's kind before its code does", () => {
  const kinds = [classifyEnterpriseApp(" amazon_vc "), classifyEnterpriseApp("AMAZON_VC", "Composio")];
  expect([...kinds, classifyEnterpriseApp("SLACK"), classifyEnterpriseApp("constructor")]).toEqual([
    ...["account-erp", "account-only", "unknown", "unknown"],
  ]);
});

test.each([
  [{ appCode: "x-crm", appId: " 42 ", authProvider: "composio" }, "app-management/composio/x-crm/42?addAccount=true"],
  [
    { appCode: "NOTION", appId: "1", authProvider: "composio", toolkitSlug: "a/b" },
    "app-management/composio/a%2Fb/1?addAccount=true",
  ],
  [{ appCode: "AMAZON_ADS", appId: "a/b" }, "amazon-ads/a%2Fb?addAccount=true"],
  [{ appCode: "tiktok", appId: "4" }, "app-management/tiktok/4?addAccount=true"],
  [{ appCode: "FINANCE_MANAGER", appId: "7" }, "app-market"],
] as const)("%j is activated at %s", (app, page) => {
  expect(buildActivationPath(app)).toBe(`/app/enterprise/${page}`);
});
