/*
 * Holds the inbox's filter and translates it three ways: into the request to the agent, into a
 * narrowing of the rows already loaded, and into the caption of the time select. Request and
 * narrowing share the event types and time bounds, so a change to those reaches both. The current
 * time is a parameter throughout; no function here reads the clock.
 */
import type { ControlParams, InboxEventType } from "@korvane/protocol";
import { startOfDay } from "../../ui-kit/date/calendarDays.ts";
import { type DateRange, EMPTY_RANGE } from "../../ui-kit/date/DateRange.ts";
import { type InboxListItem, itemTypeOf, needsAction } from "./InboxListItem.ts";

const DAY_MS = 86_400_000;

export const TIME_FILTERS = ["today", "yesterday", "last7", "last30", "custom"] as const;
export const TYPE_FILTERS = ["all", "needs_intervention", "task_anomaly", "task_completed"] as const;

/** All but `tab` count only on the tab "all". */
export interface InboxFilter {
  tab: "needs_action" | "all";
  keyword: string;
  type: (typeof TYPE_FILTERS)[number];
  time: (typeof TIME_FILTERS)[number];
  range: DateRange;
}

export const FIRST_FILTER: InboxFilter = {
  tab: "needs_action",
  keyword: "",
  type: "all",
  time: "last7",
  range: EMPTY_RANGE,
};

/**
 * `undefined` sets no limit, whereas an empty list would let no row through displayedOf.
 */
const EVENT_TYPES: Record<InboxFilter["type"], InboxEventType[] | undefined> = {
  all: undefined,
  needs_intervention: ["waiting_for_authorization", "waiting_for_clarification"],
  task_anomaly: ["failed", "anomaly_alert"],
  task_completed: ["completed"],
};

export function requestFor(filter: InboxFilter, now: number): ControlParams<"inbox", "list"> {
  if (filter.tab === "needs_action") return { scope: "needs_attention" };
  const keyword = filter.keyword.trim();
  const eventTypes = EVENT_TYPES[filter.type];
  // An empty keyword and missing types spread to nothing, so the request carries only the limits
  // that are set.
  return { scope: "all", ...(keyword && { keyword }), ...(eventTypes && { eventTypes }), ...timeBoundsOf(filter, now) };
}

/** The agent filters too. This narrows what is loaded at once, before its answer has come. */
export function displayedOf(items: InboxListItem[], filter: InboxFilter, now: number): InboxListItem[] {
  if (filter.tab === "needs_action") return items.filter(needsAction);
  const keyword = filter.keyword.trim().toLowerCase();
  // Rows carry item types, not the agent's event types, so the filter's list is mapped before the
  // two are compared.
  const types = EVENT_TYPES[filter.type]?.map(itemTypeOf);
  const { createdAfter = 0, createdBefore = Number.POSITIVE_INFINITY } = timeBoundsOf(filter, now);
  return items.filter(
    ({ title, summary, sourceSession, type, createdAt }) =>
      [title, summary, sourceSession].some((text) => text.toLowerCase().includes(keyword)) &&
      (types?.includes(type) ?? true) &&
      createdAt >= createdAfter &&
      createdAt <= createdBefore,
  );
}

export function isNarrowed({ tab, keyword, type, time, range }: InboxFilter): boolean {
  // The time filter that the inbox starts with, the last seven days, doesn't count as narrowing.
  return tab === "all" && Boolean(keyword.trim() || type !== "all" || time !== "last7" || range.start || range.end);
}

/** What a time filter stands for, such as "2026.3.1-2026.3.7". Nothing for a custom range that has no start. */
export function timeCaptionOf({ time, range }: InboxFilter, now: number): string | undefined {
  const written = (date: Date) => `${date.getFullYear()}.${date.getMonth() + 1}.${date.getDate()}`;
  if (time === "custom")
    return range.start ? `${written(range.start)}-${range.end ? written(range.end) : ""}` : undefined;
  // Both ends count, so seven days are today and the six before: on 2026.3.7 that gives
  // "2026.3.1-2026.3.7".
  const daysAgo = { today: [0], yesterday: [1], last7: [6, 0], last30: [29, 0] }[time];
  return daysAgo.map((days) => written(dayBefore(now, days))).join("-");
}

/** By the calendar: a day on which the clocks change hasn't 24 hours. */
export function dayBefore(time: number, days: number): Date {
  const day = startOfDay(new Date(time));
  // setDate carries over into other months and years, and a negative `days` leads to a later day.
  day.setDate(day.getDate() - days);
  return day;
}

function timeBoundsOf({ time, range }: InboxFilter, now: number): { createdAfter?: number; createdBefore?: number } {
  // Counted back from this very moment, 168 hours for seven days, and without an upper bound.
  if (time === "last7" || time === "last30") return { createdAfter: now - (time === "last7" ? 7 : 30) * DAY_MS };
  const day = dayBefore(now, time === "yesterday" ? 1 : 0);
  const { start, end } = time === "custom" ? range : { start: day, end: day };
  // The end day is included up to its last millisecond, which is the next midnight less 1. A
  // custom range that lacks an end has no bound on that side.
  return {
    ...(start && { createdAfter: startOfDay(start).getTime() }),
    ...(end && { createdBefore: dayBefore(end.getTime(), -1).getTime() - 1 }),
  };
}
