import type { AutofillRulePack } from "@korvane/protocol";
import { type BrowserManagementClient, endpoint } from "../../../network/management/BrowserManagementClient.ts";
import { parseAutofillRulePack } from "./parseAutofillRulePack.ts";
import type { AutofillQuery } from "./resolveAutofillRuleQuery.ts";

type Client = Pick<BrowserManagementClient, "requestJson" | "logBrowserMode">;
type RulesAnswer = { kind: "ok"; pack: AutofillRulePack } | { kind: "not-found" | "error" };

/** A site without rules of its own gets the platform's. Never fails: without rules, the person types. */
export async function loadAutofillRulePack(client: Client, query: AutofillQuery): Promise<AutofillRulePack | null> {
  const primary = await fetchAutofillRules(client, query);
  const fallsBack = primary.kind === "not-found" && query.site;
  const answer = fallsBack ? await fetchAutofillRules(client, { platform: query.platform }) : primary;
  const pack = answer.kind === "ok" ? answer.pack : null;
  const source = fallsBack ? "fallback-platform" : "primary";
  client.logBrowserMode("log", "[autofill] 拉取自动填充规则", {
    ...query,
    source: pack ? source : "none",
    version: pack?.version,
    updatedAt: pack?.updatedAt,
    platformCount: pack?.platforms.length ?? 0,
  });
  return pack;
}

async function fetchAutofillRules({ requestJson, logBrowserMode }: Client, query: AutofillQuery): Promise<RulesAnswer> {
  try {
    const path = `${endpoint`autofill-rules`}?${new URLSearchParams({ ...query })}`;
    const { ok, status, body } = await requestJson(path, { logName: "autofill-rules:get" });
    if (status === 404) return { kind: "not-found" };
    const pack = ok && parseAutofillRulePack(body);
    if (pack) return { kind: "ok", pack };
    const message = ok ? "fetchAutofillRules invalid response body" : `fetchAutofillRules failed: ${status}`;
    logBrowserMode("warn", message, query);
  } catch (error) {
    logBrowserMode("warn", "fetchAutofillRules error:", error);
  }
  return { kind: "error" };
}
