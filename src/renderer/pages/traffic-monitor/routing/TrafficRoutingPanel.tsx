/*
 * Shows where the current routing rules come from, their version, the last successful update and
 * the traffic counts, with a button that asks for an update. The status hook supplies all of this,
 * and the scope and version go on to the rules table, which loads its rules by them. The scope's
 * company also decides the language of the window.
 */
import { useEffect } from "react";
import { changeLanguage } from "../../../i18n/i18n.ts";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { readLanguagePreference, resolveUiLanguage } from "../../../shell/language/languagePreference.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { TrafficRoutingRulesTable } from "./TrafficRoutingRulesTable.tsx";
import { useRoutingStatus } from "./useRoutingStatus.ts";

const SOURCE_TEXTS = {
  mock: "trafficRoutingMock",
  remote: "trafficRoutingRemote",
  fallback: "trafficRoutingFallback",
} as const;
/**
 * "refreshing" is no result but a state that is shown in place of one, as `outcome` below works
 * out.
 */
const OUTCOME_TEXTS = {
  refreshing: "trafficRoutingRefreshing",
  updated: "trafficRoutingUpdated",
  unchanged: "trafficRoutingUnchanged",
  failed: "trafficRoutingFailed",
} as const;

/** Which routing pack holds for the signed-in company, and what its rules are. */
export function TrafficRoutingPanel() {
  const { t, language } = useTranslation("browser");
  const { status, hasFailed, refresh } = useRoutingStatus();
  // Before the first status, scope and version are null, as in a status that has none. The button
  // is then disabled, and the version and the last success are left out.
  const { scope = null, version = null, lastSuccessAt = null, lastResult, refreshing } = status ?? {};
  useCompanyLanguage(scope?.companyId);
  // A failure reported by the hook outranks the last result in the status, and a running update
  // outranks both. After a failed try, a new one therefore reads as refreshing and not as failed.
  const result = hasFailed ? "failed" : lastResult;
  const outcome = refreshing ? "refreshing" : result;
  return (
    <div className="flex h-full flex-col">
      <section className="flex items-start gap-4 border-border border-b px-6 py-4">
        <div className="min-w-0 flex-1 space-y-0.5 text-muted-foreground">
          <h2 className="font-semibold text-base text-foreground">{t("trafficRoutingTitle")}</h2>
          <p>
            {t(status ? SOURCE_TEXTS[status.source] : "trafficRoutingLoading")}
            {version !== null && ` · ${t("trafficRoutingVersion", { version })}`}
          </p>
          {lastSuccessAt !== null && (
            <p>{t("trafficRoutingLastSuccess", { time: new Date(lastSuccessAt).toLocaleString(language) })}</p>
          )}
          {status?.scope && <p>{t("trafficRoutingCounts", { ...status.traffic })}</p>}
        </div>
        <p role="status" className={cn("py-2", outcome === "failed" ? "text-destructive" : "text-muted-foreground")}>
          {outcome && t(OUTCOME_TEXTS[outcome])}
        </p>
        <Button variant="outline" disabled={!scope || refreshing} onClick={refresh}>
          {t("trafficRoutingRefresh")}
        </Button>
      </section>
      <TrafficRoutingRulesTable scope={scope} version={version} />
    </div>
  );
}

/** This window has no session of its own that would bring the language along. */
function useCompanyLanguage(companyId: string | undefined): void {
  useEffect(() => {
    // Without a company the language stays as it is.
    if (!companyId) return;
    // Belongs to this run of the effect. The language is resolved asynchronously, and an answer
    // for the former company could otherwise come last and win.
    let isCurrent = true;
    // A failure is only logged, and the panel goes on in the language it has.
    resolveUiLanguage(readLanguagePreference(companyId))
      .then((language) => (isCurrent ? changeLanguage(language) : undefined))
      .catch((error) => console.warn("[language] the company's language could not be applied", error));
    return () => {
      isCurrent = false;
    };
  }, [companyId]);
}
