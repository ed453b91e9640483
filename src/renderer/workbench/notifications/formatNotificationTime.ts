const UNITS = [
  ["day", 86_400_000],
  ["hour", 3_600_000],
  ["minute", 60_000],
] as const;

/** In English, whatever the language on screen. A date that can't be read, or lies ahead, is "Just now". */
export function formatNotificationTime(createdAt: string, now: number): string {
  const age = now - Date.parse(createdAt);
  for (const [unit, length] of UNITS) {
    const count = Math.floor(age / length);
    if (count >= 1) return `${count} ${unit}${count === 1 ? "" : "s"} ago`;
  }
  return "Just now";
}
