/*
 * Serves a member's credit quota, the spread of use over a day or week, and a paged list of single
 * uses. No use is stored: recordsBetween works the records out afresh from the calendar date and
 * the world's clock, and all three handlers draw on it, so their numbers agree. An account without
 * a quota has no records at all. Days, weeks and months are counted in local time.
 */
import { openRecord, positiveInteger, z } from "@korvane/protocol";
import { json } from "../http/answers.ts";
import { forMember, type MemberCall, type Service } from "../http/routing.ts";
import type { CreditAccount } from "../state.ts";
import { lookUp } from "../World.ts";

interface UsageRecord {
  at: Date;
  /** Null for work that no model did. */
  model: string | null;
  usage: number;
}

const NOTHING_GRANTED: CreditAccount = { quotaStatus: "DEFAULT_AVAILABLE", orgCapped: false, quota: null };
const MODELS = ["auto", "korvane-swift", "korvane-deep", null];
/** From Sunday on: 23 a week. */
const RECORDS_BY_WEEKDAY = [1, 4, 4, 4, 4, 4, 2];

const RecordsQuery = openRecord({
  startDate: z.iso.date(),
  endDate: z.iso.date(),
  currentPage: positiveInteger,
  pageSize: positiveInteger,
});

export const creditUsageService: Service = {
  name: "credits",
  host: "api",
  routes: {
    "GET /gateway/dunmere-bms/user/usage/quota": forMember(describeQuota),
    "GET /gateway/dunmere-bms/user/usage/distribution": forMember(distribute),
    "POST /gateway/dunmere-bms/user/usage/records": forMember(listRecords),
  },
};

function describeQuota(call: MemberCall) {
  const today = new Date(call.world.now());
  // Month 0 gives day 1 of this month, month 1 gives day 0 of the next, which Date turns into the
  // last day of this one. In February 2024 that is the 1st and the 29th.
  const [first, last] = [0, 1].map((month) => new Date(today.getFullYear(), today.getMonth() + month, 1 - month));
  const account = creditAccountOf(call);
  const used = sumOf(recordsBetween(call, first as Date, last as Date));
  return json({
    data: {
      ...account,
      // Who has reached the limit has used all of it.
      periodUsage: account.quotaStatus === "CAPPED" ? account.quota : used,
      periodStart: dateOf(first as Date),
      periodEnd: dateOf(last as Date),
    },
  });
}

/** Today by the hour, or this week, which begins on Monday, by the day. */
function distribute(call: MemberCall) {
  const { type } = call.request.requireQuery(openRecord({ type: z.enum(["TODAY", "WEEK"]) }));
  const today = startOfDay(new Date(call.world.now()));
  // getDay counts from Sunday as 0, so the shift makes Monday 0 and Sunday 6: a Sunday goes back
  // six days, a Monday stays.
  const monday = daysAfter(today, -((today.getDay() + 6) % 7));
  const isToday = type === "TODAY";
  const records = isToday ? recordsBetween(call, today, today) : recordsBetween(call, monday, daysAfter(monday, 6));
  const items = Array.from({ length: isToday ? 24 : 7 }, (_, index) => {
    const date = dateOf(isToday ? today : daysAfter(monday, index));
    // Comparing the hour alone is enough for today, since the records were already limited to that
    // one day.
    const isIn = ({ at }: UsageRecord) => (isToday ? at.getHours() === index : dateOf(at) === date);
    const label = isToday ? `${String(index).padStart(2, "0")}:00` : date.slice(5);
    return { label, date, usage: sumOf(records.filter(isIn)) };
  });
  return json({ data: { items } });
}

/** Newest first. */
function listRecords(call: MemberCall) {
  const { startDate, endDate, currentPage, pageSize } = call.request.requireBody(RecordsQuery);
  // With a time but no zone the text is read as local time. A bare date would be read as UTC and
  // could land on the neighbouring day.
  const atMidnight = (date: string) => new Date(`${date}T00:00`);
  // recordsBetween builds a new array, oldest first, so reversing it in place disturbs nobody.
  const records = recordsBetween(call, atMidnight(startDate), atMidnight(endDate)).reverse();
  const data = records.slice((currentPage - 1) * pageSize, currentPage * pageSize).map(({ at, model, usage }) => ({
    occurredAt: `${dateOf(at)} ${at.toTimeString().slice(0, 5)}`,
    ...(model && { model }),
    usage,
  }));
  return json({ data: { data, totalNum: records.length } });
}

function creditAccountOf({ world, memberId }: MemberCall): CreditAccount {
  return lookUp(world.state.creditAccounts, memberId) ?? NOTHING_GRANTED;
}

/** What was used from the start of the first day to the end of the last. A date always has the same records. */
function recordsBetween(call: MemberCall, first: Date, last: Date): UsageRecord[] {
  const records: UsageRecord[] = [];
  // No account, a null quota and a quota of 0 all end here.
  if (!lookUp(call.world.state.creditAccounts, call.memberId)?.quota) return records;
  const now = call.world.now();
  // Steps by calendar day, not by 24 hours, so a change of clocks can't skip or repeat a day.
  for (let day = startOfDay(first); day <= last && day.getTime() <= now; day = daysAfter(day, 1)) {
    for (let index = 0; index < (RECORDS_BY_WEEKDAY[day.getDay()] ?? 0); index++) {
      // Everything about a record follows from this number. On the 10th, index 1 gives 73: minute
      // 949 % 60 = 49, so 04:49, model 73 % 4 = 1, "korvane-swift", and usage 3 + 1241 % 90 = 74.
      const seed = day.getDate() * 7 + index * 3;
      // The first one right at midnight, so that a day or a week has some from the start.
      const minute = index && (seed * 13) % 60;
      const at = new Date(day.getFullYear(), day.getMonth(), day.getDate(), index * 4, minute);
      records.push({ at, model: MODELS[seed % MODELS.length] ?? null, usage: 3 + ((seed * 17) % 90) });
    }
  }
  // The loop lets in the whole of today, so the hours still to come are cut off here.
  return records.filter(({ at }) => at.getTime() <= now);
}

function sumOf(records: UsageRecord[]): number {
  return records.reduce((sum, { usage }) => sum + usage, 0);
}

function startOfDay(date: Date): Date {
  return daysAfter(date, 0);
}

function daysAfter(date: Date, days: number): Date {
  // Date carries days that run over: January 31 plus 1 becomes February 1. The time of day is
  // dropped, which startOfDay relies on.
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + days);
}

function dateOf(date: Date): string {
  const digits = (value: number) => String(value).padStart(2, "0");
  return `${date.getFullYear()}-${digits(date.getMonth() + 1)}-${digits(date.getDate())}`;
}
