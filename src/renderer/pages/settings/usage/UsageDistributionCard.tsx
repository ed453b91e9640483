/*
 * Charts credit usage for today or for this week, with tabs to choose between them. `readChart`
 * gets the figures and the chart component together and returns them as one value, so the card has
 * a single status to act on.
 */
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { FailedState } from "../../../shell/states/FailedState.tsx";
import { LoadingState } from "../../../shell/states/LoadingState.tsx";
import { Tabs } from "../../../ui-kit/navigation/Tabs.tsx";
import { useReading } from "../useReading.ts";
import { readUsageDistribution, type UsagePeriod } from "./creditUsage.ts";
import { UsageCard } from "./UsageCard.tsx";

/** The chart's code comes with the first answer, and a failure of either can be tried again. */
async function readChart(period: UsagePeriod) {
  // Both start at once, and either one failing rejects the whole, so a retry goes through both
  // again.
  const [items, { UsageChart }] = await Promise.all([readUsageDistribution(period), import("./UsageChart.tsx")]);
  return { items, UsageChart };
}

export function UsageDistributionCard() {
  const { t } = useTranslation("settings");
  const [period, setPeriod] = useState<UsagePeriod>("WEEK");
  // The period is part of the key, so switching tabs asks for the other period's figures and
  // doesn't show these under the wrong tab.
  const { value: chart, status, retry } = useReading(["usage-distribution", period], () => readChart(period));
  // Any tab value other than "TODAY" is taken as "WEEK", which keeps the state within UsagePeriod.
  const choice = (
    <Tabs
      value={period}
      onValueChange={(value) => setPeriod(value === "TODAY" ? value : "WEEK")}
      items={[
        { value: "TODAY", label: t("today") },
        { value: "WEEK", label: t("thisWeek") },
      ]}
    />
  );
  return (
    <UsageCard title={t("usageDistribution")} control={choice}>
      {status === "failed" ? (
        <FailedState className="h-56 py-0" title={t("failedToLoadData")} onRetry={retry} />
      ) : status === "read" && chart ? (
        <chart.UsageChart items={chart.items} period={period} />
      ) : (
        <LoadingState className="h-56 py-0" />
      )}
    </UsageCard>
  );
}
