import type {
  AutofillFillAction,
  AutofillLoginStep,
  AutofillPlatformEntry,
  AutofillRulePack,
  SelectorValue,
} from "@korvane/protocol";
import { asRecord, firstText, type LooseRecord, recordsIn } from "#shared/looseRecords.ts";

/** Steps and optional rules that can't be read are dropped. Null without a login rule that can be used. */
export function parseAutofillRulePack(body: unknown): AutofillRulePack | null {
  const [platformKey, site, version, updatedAt] = ["platform", "site", "version", "updatedAt"].map((key) =>
    firstText(body, key),
  );
  const rules = asRecord(asRecord(body).rules);
  const login = asRecord(rules.login);
  const urlPatterns = textsIn(login.urlPatterns);
  const steps = recordsIn(login.steps).flatMap(readStep);
  if (!platformKey || !version || !updatedAt || urlPatterns.length === 0 || steps.length === 0) return null;
  const entry = {
    platformKey,
    site,
    loginPage: { urlPatterns, steps },
    twoFaField: readTwoFactor(asRecord(rules.twoFactor)),
    successIndicator: readSuccessIndicator(asRecord(rules.successIndicator)),
  };
  return { version, updatedAt, platforms: [entry] };
}

function readStep(step: LooseRecord): AutofillLoginStep[] {
  const key = firstText(step, "key");
  const actions = recordsIn(step.actions).flatMap(readAction);
  if (!key || actions.length === 0) return [];
  return [
    { key, when: readCondition(asRecord(step.when)), actions, submitSelector: readSelector(step.submitSelector) },
  ];
}

function readCondition(when: LooseRecord): AutofillLoginStep["when"] {
  const selector = readSelector(when.selector);
  const visible = typeof when.visible === "boolean" ? when.visible : undefined;
  return selector || visible !== undefined ? { selector, visible } : undefined;
}

function readAction({ type, field, source, selector: given }: LooseRecord): AutofillFillAction[] {
  const selector = readSelector(given);
  if (type !== "fill" || !selector || (field !== "loginAccount" && field !== "loginPassword")) return [];
  return [{ type, selector, field, source: source === "store_credentials" ? source : undefined }];
}

function readTwoFactor(rule: LooseRecord): AutofillPlatformEntry["twoFaField"] {
  const urlPatterns = textsIn(rule.urlPatterns);
  const selector = readSelector(rule.selector);
  return selector && urlPatterns.length > 0 ? { urlPatterns, selector } : undefined;
}

function readSuccessIndicator(rule: LooseRecord): AutofillPlatformEntry["successIndicator"] {
  const selector = readSelector(rule.selector);
  return selector && rule.type === "visible" ? { selector, type: "visible" } : undefined;
}

function readSelector(value: unknown): SelectorValue | undefined {
  const selectors = textsIn([value].flat());
  return selectors.length > 1 ? selectors : selectors[0];
}

function textsIn(list: unknown): string[] {
  if (!Array.isArray(list)) return [];
  return list.flatMap((item) => (typeof item === "string" && item.trim()) || []);
}
