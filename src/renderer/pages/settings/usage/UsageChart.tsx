/*
 * Draws credit usage as a bar chart with one bar for each item and a tooltip for the one pointed
 * at. The items go to recharts as they are: `label` names a bar on the axis, `usage` sets its
 * height, and `period` matters only to the tooltip's wording. UsageDistributionCard imports this
 * module on demand, and a static import elsewhere would bring recharts along at once.
 */
import { Bar, BarChart, CartesianGrid, ResponsiveContainer, Tooltip, XAxis, YAxis } from "recharts";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { POPUP_CARD } from "../../../ui-kit/overlays/popupCard.ts";
import { formatCredits, type UsageDistributionItem, type UsagePeriod } from "./creditUsage.ts";

interface UsageChartProps {
  items: UsageDistributionItem[];
  period: UsagePeriod;
}

/**
 * Spread into both axes, so that a change here keeps them alike.
 */
const AXIS = { axisLine: false, tickLine: false, tick: { fontSize: 12, fill: "var(--color-gray-600)" } };

export function UsageChart({ items, period }: UsageChartProps) {
  const { t } = useTranslation("settings");
  return (
    <figure>
      <figcaption className="mb-1 text-muted-foreground text-xs">{t("credits")}</figcaption>
      <ResponsiveContainer width="100%" height={200}>
        <BarChart data={items} margin={{ top: 4, right: 0, bottom: 0, left: 0 }}>
          <CartesianGrid vertical={false} strokeDasharray="3 3" stroke="var(--color-gray-200)" />
          <XAxis dataKey="label" height={20} interval="equidistantPreserveStart" {...AXIS} />
          <YAxis width={40} {...AXIS} />
          <Tooltip
            cursor={{ fill: "var(--color-gray-50)", stroke: "none" }}
            isAnimationActive={false}
            content={({ payload }) => {
              // The payload is empty while no bar is pointed at, hence the undefined. Its inner
              // `payload` is the item as it was given in `data`.
              const item: UsageDistributionItem | undefined = payload[0]?.payload;
              return item ? <UsageTooltip item={item} period={period} /> : null;
            }}
          />
          <Bar
            dataKey="usage"
            maxBarSize={40}
            radius={[2, 2, 0, 0]}
            fill="var(--color-indigo-400)"
            isAnimationActive={false}
          />
        </BarChart>
      </ResponsiveContainer>
    </figure>
  );
}

/**
 * For TODAY the label follows the date, as the date alone wouldn't tell one day's bars apart; for
 * WEEK the date is enough.
 */
function UsageTooltip({ item: { date, label, usage }, period }: { item: UsageDistributionItem; period: UsagePeriod }) {
  return (
    <p className={cn(POPUP_CARD, "flex gap-2 px-2 py-1 text-xs")}>
      {period === "TODAY" ? `${date} ${label}` : date} <strong>{formatCredits(usage)}</strong>
    </p>
  );
}
