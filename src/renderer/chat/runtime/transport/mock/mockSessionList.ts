/*
 * Turns a fixed table of titles, statuses and ages into session list items whose times are
 * relative to the given moment, so the list looks recent whenever it is made.
 */
import type { ChatSessionStatus } from "@korvane/protocol";
import type { SessionListItem } from "../normalizeListings.ts";

const DAY_MS = 86_400_000;
/**
 * Counts from 1, like the session ids: the 19th row, "Clearance of aged inventory", and those
 * below it are archived. Adding or moving a row above shifts both the ids and this border.
 */
const FIRST_ARCHIVED = 19;

/** Updated today at a local time, or so many days ago. */
const SESSIONS: [title: string, status: ChatSessionStatus, updated: `${number}:${number}` | number][] = [
  ["Lower the ACoS of kitchen campaigns", "in_progress", "14:32"],
  ["Inventory at risk this month", "completed", "12:05"],
  ["Raise weekend campaign budgets", "waiting", "10:47"],
  ["Shipments delayed at the port", "completed", "09:18"],
  ["Competitor price check", "failed", "08:03"],
  ["Search terms that waste spend", "completed", 2],
  ["Reorder plan for best sellers", "completed", 3],
  ["Listing compliance review", "interrupted", 4],
  ["Return rate by product", "completed", 5],
  ["Onboarding for the German marketplace", "in_progress", 5],
  ["Weekly advertising report", "completed", 6],
  ["Storage fee forecast", "failed", 14],
  ["Bid changes for brand keywords", "interrupted", 16],
  ["Holiday pricing plan", "completed", 20],
  ["Inbound shipment discrepancies", "completed", 25],
  ["Monthly profit by store", "completed", 30],
  ["Product safety documents", "completed", 35],
  ["Budget split across campaigns", "completed", 40],
  ["Clearance of aged inventory", "completed", 50],
  ["Onboarding for the Japanese marketplace", "completed", 95],
  ["Quarterly advertising cost review", "completed", 110],
  ["VAT registration checklist", "interrupted", 130],
  ["First sponsored campaign", "completed", 180],
];

export function mockSessionList(now = Date.now()): SessionListItem[] {
  return SESSIONS.map(([title, status, updated], index) => {
    // Only the clock form uses these: "14:32" gives 14 and 32. A plain number of days also passes
    // through here, but its result is ignored.
    const [hours = 0, minutes = 0] = String(updated).split(":").map(Number);
    // Days are steps of exactly 24 hours back from now, so 2 means 48 hours ago. A clock time is
    // set on the local date of now, with seconds and milliseconds at zero.
    const time = typeof updated === "number" ? now - updated * DAY_MS : new Date(now).setHours(hours, minutes, 0, 0);
    const number = index + 1;
    const updatedAt = new Date(time).toISOString();
    return { sessionId: `ms_${number}`, title, status, updatedAt, archived: number >= FIRST_ARCHIVED };
  });
}
