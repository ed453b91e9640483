import {
  type AutofillPlatformEntry,
  type AutofillRulePack,
  extractLoginFieldSelectors,
  isLoginPage,
  matchTwoFaField,
  type SelectorValue,
} from "@korvane/protocol";
import type { StoreInfo } from "../../../network/management/StoreInfo.ts";
import { buildFillFieldScript } from "./buildFillFieldScript.ts";

export interface LoginAutofillAttempt {
  url: string;
  rulePack: AutofillRulePack;
  /** Without them only a one-time code is filled. */
  credentials: StoreInfo["credentials"];
  evaluate(script: string): Promise<unknown>;
  fetchTotpCode(): Promise<string | null>;
}

/** Tells what it has filled: "account" while the password is still to come. */
export async function runStoreLoginAutofill(
  attempt: LoginAutofillAttempt,
): Promise<"totp" | "account" | "credentials" | null> {
  const { url, rulePack, credentials } = attempt;
  const fill = async (selector: SelectorValue | undefined, value: string | null | undefined, isCode = false) => {
    if (!selector || !value) return false;
    const field = { selectors: [selector].flat(), value, sendsKeyEvents: isCode, skipsFilledField: !isCode };
    return (await attempt.evaluate(buildFillFieldScript(url, field))) === true;
  };

  const codeEntry = matchTwoFaField(url, rulePack);
  if (codeEntry && isAmazonRuleEntry(codeEntry)) {
    return (await fill(codeEntry.twoFaField?.selector, await attempt.fetchTotpCode(), true)) ? "totp" : null;
  }
  const loginEntry = isLoginPage(url, rulePack);
  if (!loginEntry || !isAmazonRuleEntry(loginEntry) || !credentials) return null;
  const { accountSelector, passwordSelector } = extractLoginFieldSelectors(loginEntry);
  const [hasAccount, hasPassword] = await Promise.all([
    fill(accountSelector, credentials.username),
    fill(passwordSelector, credentials.password),
  ]);
  if (hasPassword || (hasAccount && !credentials.password)) return "credentials";
  return hasAccount ? "account" : null;
}

function isAmazonRuleEntry({ platformKey }: AutofillPlatformEntry): boolean {
  return platformKey.toLowerCase().includes("amazon");
}
