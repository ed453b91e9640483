/*
 * Shows the credits a member has used in a period, against their quota where there is one. The
 * card takes the quota from `useReading` and shows a failure with a retry, a loading state or the
 * figures; `Quota` then derives numbers, bar and notice from that one record. `quotaStatus` steers
 * all three, and DISABLED overrules whatever quota came with it.
 */
import { WarningCircleIcon } from "@phosphor-icons/react/WarningCircle";
import { clamp } from "es-toolkit";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { FailedState } from "../../../shell/states/FailedState.tsx";
import { LoadingState } from "../../../shell/states/LoadingState.tsx";
import { cn } from "../../../ui-kit/cn.ts";
import { useReading } from "../useReading.ts";
import { type CreditQuota, formatCredits, readCreditQuota } from "./creditUsage.ts";
import { UsageCard } from "./UsageCard.tsx";

export function CreditQuotaCard() {
  const { t } = useTranslation("settings");
  const { value: quota, status, retry } = useReading(["credit-quota"], readCreditQuota);
  return (
    <UsageCard title={t("creditQuota")}>
      {status === "failed" ? (
        <FailedState className="py-0" title={t("failedToLoadPleaseRefreshAndTryAgain")} onRetry={retry} />
      ) : status === "read" && quota ? (
        <Quota quota={quota} />
      ) : (
        <LoadingState className="h-14 py-0" />
      )}
    </UsageCard>
  );
}

function Quota({ quota }: { quota: CreditQuota }) {
  const { t } = useTranslation("settings");
  const { quotaStatus, periodUsage, periodStart, periodEnd } = quota;
  // With 120 used of a quota of 500, DISABLED reads "120 / 0". A quota of null or undefined leaves
  // out the second figure, so "120" stands alone, whereas a quota of 0 is still shown.
  const total = quotaStatus === "DISABLED" ? 0 : quota.quota;
  const hasTotal = typeof total === "number";
  // A translation key, or null when there is nothing to warn of.
  const notice = noticeOf(quota);
  return (
    <div className="flex flex-col gap-3">
      <div className="flex flex-wrap items-end justify-between gap-x-4 gap-y-1">
        <div>
          {quotaStatus === "DEFAULT_AVAILABLE" && <p className="text-muted-foreground text-xs">{t("myUsage")}</p>}
          <p className="text-muted-foreground">
            <span className="font-semibold text-foreground text-xl">{formatCredits(periodUsage)}</span>
            {hasTotal && ` / ${formatCredits(total)}`}
          </p>
        </div>
        <p className="text-muted-foreground text-xs">
          {t("periodRange", { periodStart: periodStart ?? "", periodEnd: periodEnd ?? "" })}
        </p>
      </div>
      {quotaStatus !== "DEFAULT_AVAILABLE" && <UsedShare quota={quota} />}
      {notice && (
        <p className="flex gap-2 rounded-md bg-warning-tint px-3 py-2 text-warning">
          <WarningCircleIcon aria-hidden size={16} weight="fill" className="mt-0.5 shrink-0" />
          {t(notice)}
        </p>
      )}
    </div>
  );
}

function UsedShare({ quota: { quotaStatus, periodUsage, quota } }: { quota: CreditQuota }) {
  const { t } = useTranslation("settings");
  const isUsedUp = quotaStatus === "DISABLED" || quotaStatus === "CAPPED";
  // The two used-up states fill the bar whatever the figures say. Otherwise 30 of 120 gives 0.25
  // and 150 of 120 is cut to 1; a quota of null or 0 gives an empty bar, which also avoids
  // dividing by zero.
  const share = isUsedUp ? 1 : quota ? clamp(periodUsage / quota, 0, 1) : 0;
  return (
    <div
      role="progressbar"
      aria-label={t("creditQuota")}
      aria-valuenow={Math.round(share * 100)}
      className="h-1.5 overflow-hidden rounded-full bg-gray-100"
    >
      <div
        className={cn("h-full rounded-full", quotaStatus === "DISABLED" ? "bg-destructive" : "bg-primary")}
        style={{ width: `${share * 100}%` }}
      />
    </div>
  );
}

/**
 * The order decides which notice wins: the member's own state goes before the company's, so a
 * CAPPED member of a company without credits reads about their own limit. A missing `orgCapped`
 * counts as false.
 */
function noticeOf({ quotaStatus, orgCapped }: CreditQuota) {
  if (quotaStatus === "DISABLED") return "creditsDisabledByAdmin";
  if (quotaStatus === "CAPPED") return "creditLimitReachedForCurrentPeriod";
  return orgCapped ? "organizationCreditsExhaustedForCurrentPeriod" : null;
}
