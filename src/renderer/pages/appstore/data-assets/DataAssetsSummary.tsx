/*
 * Shows a data-assets overview as three figure cards and, beneath them, an area chart of the rows
 * added per day. The overview comes in from the caller, and while it is undefined one loading
 * state takes the place of cards and chart. Figures that are missing read "--", so a partly filled
 * overview still keeps all three cards. Nothing is fetched or remembered here.
 */
import { Area, AreaChart, CartesianGrid, ResponsiveContainer, Tooltip, XAxis, YAxis } from "recharts";
import { LoadingState } from "../../../shell/states/LoadingState.tsx";
import { cn } from "../../../ui-kit/cn.ts";
import { POPUP_CARD } from "../../../ui-kit/overlays/popupCard.ts";
import type { DataAssetsOverview } from "./dataAssetsClient.ts";
import { formatDatasetBytes, formatDatasetCount, formatDatasetTime } from "./formatDataset.ts";

const CARD = "rounded-lg border border-border p-4";
/**
 * Spread into both axes, so that they can't drift apart in look.
 */
const AXIS = { axisLine: false, tickLine: false, tick: { fontSize: 12, fill: "var(--color-gray-600)" } };
/**
 * Only the length counts, not the year: "2026-01-09" loses five characters and becomes "01-09". It
 * needs dates that start with a four-digit year and a dash.
 */
const YEAR_LENGTH = "2026-".length;

/** How much there is, and how it has grown. */
export function DataAssetsSummary({ overview }: { overview: DataAssetsOverview | undefined }) {
  // As high as what comes, so that the search below doesn't move away from under the pointer.
  if (!overview) return <LoadingState className="h-100" text="加载中" />;
  const { datasetCount, totalPhysicalBytes, totalRowCount, incrementRowCount, incrementChangeRate, lastUpdatedAt } =
    overview;
  // The type check, unlike a truth check, lets 0 through, which reads "+0%". A negative rate
  // brings its own sign: -3 gives "-3%".
  const changeRate =
    typeof incrementChangeRate === "number"
      ? `较上 14 天 ${incrementChangeRate >= 0 ? "+" : ""}${incrementChangeRate}%`
      : "--";
  return (
    <>
      <dl className="grid gap-3 @min-[720px]:grid-cols-3">
        <DataAssetsStatCard
          label="所有数据集总大小"
          value={formatDatasetBytes(totalPhysicalBytes)}
          hint={`${datasetCount} 个应用数据集`}
        />
        <DataAssetsStatCard
          label="所有数据集总条数"
          value={formatDatasetCount(totalRowCount)}
          hint={lastUpdatedAt ? `截至 ${formatDatasetTime(lastUpdatedAt)}` : "--"}
        />
        <DataAssetsStatCard label="近 14 天增量条数" value={formatDatasetCount(incrementRowCount)} hint={changeRate} />
      </dl>
      <IncrementTrendChart overview={overview} />
    </>
  );
}

/**
 * Gives a term with two descriptions, so it has to stand inside the caller's description list.
 */
function DataAssetsStatCard({ label, value, hint }: { label: string; value: string; hint: string }) {
  return (
    <div className={CARD}>
      <dt className="text-muted-foreground text-xs">{label}</dt>
      <dd className="my-1 font-semibold text-xl">{value}</dd>
      <dd className="text-muted-foreground text-xs">{hint}</dd>
    </div>
  );
}

/**
 * An overview without a trend still gets its frame and caption, around a chart with no points.
 */
function IncrementTrendChart({ overview: { trend = [] } }: { overview: DataAssetsOverview }) {
  // The axis and the area find these fields by the names "day" and "rows", given as plain strings
  // below; rename them in both places.
  const points = trend.map(({ statDate, incrementRowCount }) => ({
    day: statDate.slice(YEAR_LENGTH),
    rows: incrementRowCount,
  }));
  return (
    <figure className={CARD}>
      <figcaption className="mb-3 font-medium">
        按日增量条数 <span className="font-normal text-muted-foreground text-xs">最近 14 天</span>
      </figcaption>
      <ResponsiveContainer width="100%" height={224}>
        <AreaChart data={points} margin={{ top: 4, right: 4, bottom: 4, left: 4 }}>
          <CartesianGrid vertical={false} strokeDasharray="4 4" stroke="var(--color-gray-200)" />
          <XAxis dataKey="day" {...AXIS} />
          <YAxis width={56} tickFormatter={formatDatasetCount} {...AXIS} />
          <Tooltip
            isAnimationActive={false}
            content={({ payload }) => {
              // Recharts gives one entry per series, and each carries its source point in its own
              // payload. There is one area, so the first entry is enough; with no entry the
              // tooltip draws nothing.
              const point: (typeof points)[number] | undefined = payload[0]?.payload;
              return point ? (
                <p className={cn(POPUP_CARD, "px-2 py-1 text-xs")}>
                  <span className="text-muted-foreground">{point.day}</span> {formatDatasetCount(point.rows)} 条
                </p>
              ) : null;
            }}
          />
          <Area
            type="monotone"
            dataKey="rows"
            stroke="var(--color-gray-800)"
            strokeWidth={1.5}
            fill="var(--color-gray-800)"
            fillOpacity={0.08}
            isAnimationActive={false}
          />
        </AreaChart>
      </ResponsiveContainer>
    </figure>
  );
}
