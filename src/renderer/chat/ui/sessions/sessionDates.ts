import type { ChatSessionSummary } from "@korvane/protocol";

export const SESSION_GROUPS = [
  { id: "today", titleKey: "session.group.today" },
  { id: "thisWeek", titleKey: "session.group.past7Days" },
  { id: "earlier", titleKey: "session.group.earlier" },
  { id: "archived", titleKey: "session.group.archived" },
] as const;

type GroupId = (typeof SESSION_GROUPS)[number]["id"];

/** Each group keeps the order of the list. */
export function groupSessionsByDate<Session extends Pick<ChatSessionSummary, "archived" | "updatedAt">>(
  sessions: readonly Session[],
  now = new Date(),
): Record<GroupId, Session[]> {
  const today = midnight(now);
  const weekStart = midnight(now, 7);
  const groups: Record<GroupId, Session[]> = { today: [], thisWeek: [], earlier: [], archived: [] };
  for (const session of sessions) {
    const time = new Date(session.updatedAt);
    const byDate = time >= today ? "today" : time >= weekStart ? "thisWeek" : "earlier";
    groups[session.archived ? "archived" : byDate].push(session);
  }
  return groups;
}

/** "09:05" today, else "3/07". */
export function formatSessionTime(updatedAt: string, now = new Date()): string {
  const time = new Date(updatedAt);
  if (Number.isNaN(time.getTime())) return "";
  return time >= midnight(now)
    ? `${twoDigits(time.getHours())}:${twoDigits(time.getMinutes())}`
    : `${time.getMonth() + 1}/${twoDigits(time.getDate())}`;
}

/** By the calendar, since a day on which the clocks change doesn't have 24 hours. */
const midnight = (now: Date, daysAgo = 0) => new Date(now.getFullYear(), now.getMonth(), now.getDate() - daysAgo);

const twoDigits = (value: number) => String(value).padStart(2, "0");
