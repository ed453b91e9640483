import type { AuthProvider, UserAppStatus } from "../service/applicationRecords.ts";
import { normalizeAppCode } from "../service/standardAccounts.ts";

/** The rights that matter here, as the access context names them. */
export const MANAGE_APP_MARKET = "enterprise-apps:app-market:manage";
export const MANAGE_MY_APPS = "enterprise-apps:my-apps:manage";
export const MANAGE_ROLES = "role:manage";

/** Pages of the web console. */
export const WEB_CONSOLE_PATHS = {
  appMarket: "/app/enterprise/app-market",
  myApps: "/app/enterprise/my-apps",
  roles: "/app/org/roles",
} as const;

/** By what an application brings: marketplace accounts, pages of the company's ERP, or both. */
export type EnterpriseAppKind = "account-erp" | "erp-only" | "account-only" | "unknown";

/** The one step that the header of an application offers. */
export type AppAccessAction = "open" | "activate" | "contact-activation" | "contact-authorization" | "none";

export interface AppAccessInput {
  kind: EnterpriseAppKind;
  status: UserAppStatus;
  /** The member's rights. */
  resourceCodes: readonly string[];
  /** The member's business menus have the application. */
  hasApp: boolean;
  /** They have a page of it. */
  hasPage: boolean;
}

const KINDS = new Map<string, EnterpriseAppKind>([
  ["AMAZON_VC", "account-erp"],
  ["AMAZON_ADS", "account-erp"],
  ["AMAZON_SC", "account-only"],
  ["TIKTOK", "account-only"],
  ["LINGXING", "account-only"],
  ["SUPPLY_CHAIN_MANAGEMENT", "erp-only"],
  ["PRODUCT_MANAGEMENT", "erp-only"],
  ["FINANCE_MANAGER", "erp-only"],
]);

/** Where the console adds an account to each application. */
const ACCOUNT_PAGES = new Map([
  ["AMAZON_VC", "app-management/amazon-vc"],
  ["AMAZON_ADS", "amazon-ads"],
  ["AMAZON_SC", "app-management/amazon-sc"],
  ["TIKTOK", "app-management/tiktok"],
  ["LINGXING", "app-management/lingxing"],
]);

export function classifyEnterpriseApp(appCode: string, authProvider?: string | null): EnterpriseAppKind {
  if (isComposio(authProvider)) return "account-only";
  return KINDS.get(normalizeAppCode(appCode)) ?? "unknown";
}

/** What the member sees of an application, and may do with it. */
export function resolveAppAccess({ kind, status, resourceCodes, hasApp, hasPage }: AppAccessInput) {
  const canManage = resourceCodes.includes(MANAGE_APP_MARKET);
  const canManageMyApps = resourceCodes.includes(MANAGE_MY_APPS);
  const usable = status === "authorized";
  const hasErp = kind === "account-erp" || kind === "erp-only";
  const hasAccounts = kind === "account-erp" || kind === "account-only";
  const showAccounts = hasAccounts && (usable || (status === "pending_authorization" && canManageMyApps));

  function action(): AppAccessAction {
    if (status === "comingsoon" || kind === "unknown") return "none";
    if (status === "unactivated") return canManage ? "activate" : "contact-activation";
    if (status === "pending_authorization") return canManageMyApps ? "none" : "contact-authorization";
    return hasErp && hasPage ? "open" : "none";
  }

  return {
    usable,
    canManageMyApps,
    showAccounts,
    showIntroduction: kind === "erp-only" || !showAccounts,
    /** For those who can connect the application's accounts, but not yet activate it. */
    showAccountNotice: hasAccounts && !usable && canManageMyApps && status !== "comingsoon" && action() !== "activate",
    showPagePermissionBanner: (usable && hasErp && !hasApp) || (kind === "erp-only" && !usable && canManageMyApps),
    action: action(),
  };
}
export type AppAccessView = ReturnType<typeof resolveAppAccess>;

interface ActivatedApp {
  appCode: string;
  appId: string;
  authProvider?: AuthProvider;
  toolkitSlug?: string | null;
}

/** Where an administrator connects the application's first account. Without such a page, the market has to do. */
export function buildActivationPath({ appCode, appId, authProvider, toolkitSlug }: ActivatedApp): string {
  const page = isComposio(authProvider)
    ? `app-management/composio/${encodeURIComponent(toolkitSlug?.trim() || appCode.trim().toLowerCase())}`
    : ACCOUNT_PAGES.get(normalizeAppCode(appCode));
  if (!page) return WEB_CONSOLE_PATHS.appMarket;
  return `/app/enterprise/${page}/${encodeURIComponent(appId.trim())}?addAccount=true`;
}

const isComposio = (authProvider?: string | null) => authProvider?.trim().toLowerCase() === "composio";
