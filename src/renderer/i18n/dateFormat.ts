const formats = new Map<string, Intl.DateTimeFormat>();

/** As `toLocaleString` formats, but its making, which costs as much as drawing a message, happens once. */
export function dateFormat(language: string, options: Intl.DateTimeFormatOptions): Intl.DateTimeFormat {
  // A format keeps the time zone in which it was made, also on a journey.
  const zone = new Date().toTimeString().slice("00:00:00 ".length);
  const key = JSON.stringify([language, options, zone]);
  const known = formats.get(key);
  if (known) return known;
  const format = new Intl.DateTimeFormat(language, options);
  formats.set(key, format);
  return format;
}
