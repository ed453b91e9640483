const DATE_TIME = /^(\d{4}-\d\d-\d\d)[T ](\d\d:\d\d:\d\d)(?:\.\d+)?(Z|[+-]\d\d:?\d\d)?$/;
const UTC8_MS = 8 * 3_600_000;

/**
 * The time in UTC+8, whatever the computer's time zone is. A text without a zone means UTC; what is no such time is
 * shown as it stands.
 */
export function formatUtc8DateTime(text: string | null | undefined): string {
  const given = text?.trim();
  if (!given) return "—";
  const [, day = "", time, zone = "Z"] = DATE_TIME.exec(given) ?? [];
  const moment = Date.parse(`${day}T${time}${zone.replace(/(\d\d)(\d\d)$/, "$1:$2")}`);
  if (Number.isNaN(moment) || !isRealDay(day)) return given;
  return new Date(moment + UTC8_MS).toISOString().slice(0, 19).replace("T", " ");
}

/** "February 30" would be read as a day in March. */
function isRealDay(day: string): boolean {
  return new Date(`${day}T00:00:00Z`).toISOString().startsWith(day);
}
