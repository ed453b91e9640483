import { parsePageAddress } from "./parsePageAddress.ts";

/** One selector, or several to try in turn. */
export type SelectorValue = string | string[];

export interface AutofillFillAction {
  type: "fill";
  selector: SelectorValue;
  field: "loginAccount" | "loginPassword";
  source?: "store_credentials";
}

export interface AutofillLoginStep {
  key: string;
  when?: { selector?: SelectorValue; visible?: boolean };
  actions: AutofillFillAction[];
  submitSelector?: SelectorValue;
}

export interface AutofillPlatformEntry {
  platformKey: string;
  site?: string;
  loginPage: { urlPatterns: string[]; steps: AutofillLoginStep[] };
  twoFaField?: { urlPatterns: string[]; selector: SelectorValue };
  successIndicator?: { selector: SelectorValue; type: "visible" };
}

/** Where a marketplace asks for a store's login, and which fields take it. */
export interface AutofillRulePack {
  version: string;
  updatedAt: string;
  platforms: AutofillPlatformEntry[];
}

export function isLoginPage(url: string, pack: AutofillRulePack): AutofillPlatformEntry | undefined {
  return pack.platforms.find(({ loginPage }) => matchesAny(loginPage.urlPatterns, url));
}

export function matchTwoFaField(url: string, pack: AutofillRulePack): AutofillPlatformEntry | undefined {
  return pack.platforms.find(({ twoFaField }) => twoFaField && matchesAny(twoFaField.urlPatterns, url));
}

/** Where several steps fill one field, their selectors are all given, in the order of the steps. */
export function extractLoginFieldSelectors({ loginPage }: AutofillPlatformEntry): {
  accountSelector?: SelectorValue;
  passwordSelector?: SelectorValue;
} {
  const actions = loginPage.steps.flatMap((step) => step.actions);
  const selectorOf = (field: AutofillFillAction["field"]) => {
    const selectors = new Set(actions.flatMap((action) => (action.field === field ? action.selector : [])));
    return selectors.size > 1 ? [...selectors] : [...selectors][0];
  };
  return { accountSelector: selectorOf("loginAccount"), passwordSelector: selectorOf("loginPassword") };
}

function matchesAny(patterns: string[], url: string): boolean {
  const address = parsePageAddress(url);
  return address !== undefined && patterns.some((pattern) => matchesPattern(pattern, address));
}

/**
 * A pattern is an address: "https://*.example.com/signin*". Before the host, "*." stands for the domain and all below
 * it; in the path, "*" for any text. Query and fragment don't count.
 */
function matchesPattern(pattern: string, address: URL): boolean {
  const plainPattern = pattern.replace(/^(https?:\/\/)\*\./i, "$1");
  const wanted = parsePageAddress(plainPattern);
  if (!wanted || wanted.protocol !== address.protocol || wanted.port !== address.port) return false;
  const isBelow = plainPattern !== pattern && address.hostname.endsWith(`.${wanted.hostname}`);
  if (address.hostname !== wanted.hostname && !isBelow) return false;
  const pieces = wanted.pathname.split("*").map((piece) => piece.replace(/[^\w/]/g, "\\$&"));
  return new RegExp(`^${pieces.join(".*")}$`).test(address.pathname);
}
