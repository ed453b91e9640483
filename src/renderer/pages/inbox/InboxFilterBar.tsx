/*
 * Renders the inbox's search box, type select and time select, with a calendar for a custom range.
 * The filter belongs to the parent: a change goes up as just the keys it sets, while the bar
 * itself keeps only whether the calendar is open. Changes that count as a search or a filter are
 * reported to telemetry after they are handed up.
 */
import { useRef, useState } from "react";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { trackTelemetryEvent } from "../../telemetry/trackTelemetryEvent.ts";
import { SearchInput } from "../../ui-kit/controls/SearchInput.tsx";
import type { DateRange } from "../../ui-kit/date/DateRange.ts";
import { RangeCalendar } from "../../ui-kit/date/RangeCalendar.tsx";
import { Popover, PopoverContent } from "../../ui-kit/overlays/Popover.tsx";
import { Select } from "../../ui-kit/select/Select.tsx";
import { FIRST_FILTER, type InboxFilter, TIME_FILTERS, TYPE_FILTERS, timeCaptionOf } from "./InboxFilter.ts";

const LABELS = {
  all: "filterTypeAll",
  needs_intervention: "filterTypeNeedsIntervention",
  task_anomaly: "filterTypeAnomalyAlert",
  task_completed: "filterTypeTaskCompleted",
  today: "filterTimeToday",
  yesterday: "filterTimeYesterday",
  last7: "filterTimeLast7Days",
  last30: "filterTimeLast30Days",
  custom: "filterTimeCustom",
} as const;

/**
 * The bar sends a kind or a preset, never the words typed: a search reports just "keyword" as its
 * value.
 */
export function trackFilter(filter_type: "keyword" | "message_type" | "time_range" | "tab", filter_value_type: string) {
  const operation_type = filter_type === "keyword" ? "search" : "filter";
  trackTelemetryEvent("inbox_search_or_filter_submitted", { operation_type, filter_type, filter_value_type });
}

export function InboxFilterBar({
  filter,
  onChange,
}: {
  filter: InboxFilter;
  onChange(changes: Partial<InboxFilter>): void;
}) {
  const { t } = useTranslation("inbox");
  // Anchors the calendar, which is opened by a choice in the select and has no trigger of its own.
  const timeSelect = useRef<HTMLDivElement>(null);
  const [isPickingRange, setPickingRange] = useState(false);
  // Undefined while a custom range has no start; the closed select then shows its plain label.
  const caption = timeCaptionOf(filter, Date.now());

  function search(keyword: string) {
    onChange({ keyword });
    // Emptying the box changes the filter but isn't reported as a search.
    if (keyword.trim()) trackFilter("keyword", "keyword");
  }

  function chooseType(value: string | null) {
    // A cleared select falls back to the first filter's value. The lookup also narrows a plain
    // string to one of the known types.
    const type = TYPE_FILTERS.find((it) => it === value) ?? FIRST_FILTER.type;
    if (type === filter.type) return;
    onChange({ type });
    trackFilter("message_type", type);
  }

  function chooseTime(value: string | null) {
    const time = TIME_FILTERS.find((it) => it === value) ?? FIRST_FILTER.time;
    // Has to come before the return below: picking "custom" again leaves the filter as it is but
    // must open the calendar once more.
    setPickingRange(time === "custom");
    if (time === filter.time) return;
    onChange({ time });
    // A custom range is reported by chooseRange instead, once it has both ends.
    if (time !== "custom") trackFilter("time_range", time);
  }

  function chooseRange(range: DateRange) {
    // A range with only a start is handed up too, and already bounds the list from that day on.
    onChange({ range });
    if (range.start && range.end) trackFilter("time_range", "custom");
  }

  return (
    <div className="flex flex-wrap gap-2 border-border border-b px-6 py-3">
      <div className="min-w-40 max-w-80 flex-1">
        <SearchInput clearable value={filter.keyword} onChange={search} placeholder={t("filterSearchPlaceholder")} />
      </div>
      <div className="w-52">
        <Select
          label={t("filterTypeLabel")}
          aria-label={t("filterTypeLabel")}
          showClear={filter.type !== FIRST_FILTER.type}
          options={TYPE_FILTERS.map((value) => ({ value, label: t(LABELS[value]) }))}
          value={filter.type}
          onChange={chooseType}
        />
      </div>
      <div ref={timeSelect} className="w-68">
        <Select
          label={t("filterTimeLabel")}
          aria-label={t("filterTimeLabel")}
          showClear={filter.time !== FIRST_FILTER.time}
          // Closed, it shows the dates that its choice stands for; the open list shows the plain words.
          options={TIME_FILTERS.map((value) => ({
            value,
            label: (value === filter.time && caption) || t(LABELS[value]),
          }))}
          optionRender={(_option, { index }) => t(LABELS[TIME_FILTERS[index] ?? "custom"])}
          value={filter.time}
          onChange={chooseTime}
        />
      </div>
      <Popover
        open={isPickingRange}
        // The select takes the focus back as its list closes.
        onOpenChange={(open, { reason }) => reason !== "focus-out" && setPickingRange(open)}
      >
        <PopoverContent anchor={timeSelect} align="start" aria-label={t("filterTimeCustom")} className="w-auto">
          <RangeCalendar value={filter.range} onChange={chooseRange} />
        </PopoverContent>
      </Popover>
    </div>
  );
}
