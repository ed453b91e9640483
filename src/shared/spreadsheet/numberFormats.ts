/** The system's own short date isn't known here, and the library's "6/2/25" can be read in two ways. */
export const SHORT_DATE = "yyyy-mm-dd";
/** The library's own two, which the file names by number. */
const LIBRARY_DATES: Record<string, string> = { "m/d/yy": SHORT_DATE, "m/d/yy h:mm": `${SHORT_DATE} h:mm` };

const YEAR_MONTH = 'yyyy"年"m"月"';
const MONTH_DAY = 'm"月"d"日"';
const HOUR_MINUTE = 'h"时"mm"分"';

/** What Chinese office programs mean by these numbers. They write no format for them into the file. */
const CHINESE_FORMATS: Record<number, string> = {
  27: YEAR_MONTH,
  28: MONTH_DAY,
  29: MONTH_DAY,
  30: SHORT_DATE,
  31: `yyyy"年"${MONTH_DAY}`,
  32: HOUR_MINUTE,
  33: `${HOUR_MINUTE}ss"秒"`,
  34: `上午/下午${HOUR_MINUTE}`,
  35: `上午/下午${HOUR_MINUTE}ss"秒"`,
  36: YEAR_MONTH,
  50: YEAR_MONTH,
  51: MONTH_DAY,
  52: YEAR_MONTH,
  53: MONTH_DAY,
  54: MONTH_DAY,
  55: `上午/下午${HOUR_MINUTE}`,
  56: `上午/下午${HOUR_MINUTE}ss"秒"`,
  57: YEAR_MONTH,
  58: MONTH_DAY,
};

/** Puts the Chinese formats into a workbook's styles, before those that the file itself gives. */
export function nameChineseFormats(styles: string): string {
  const formats = Object.entries(CHINESE_FORMATS).map(
    ([id, code]) => `<numFmt numFmtId="${id}" formatCode="${code.replaceAll('"', "&quot;")}"/>`,
  );
  const own = /<(?:\w+:)?numFmts\b(?:[^>]*[^/>])?>/;
  if (own.test(styles)) return styles.replace(own, (start) => start + formats.join(""));
  return styles.replace(/<(?:\w+:)?styleSheet\b[^>]*>/, (start) => `${start}<numFmts>${formats.join("")}</numFmts>`);
}

/**
 * The format as the library can use it. Scripts write `¥0.00` and `yyyy年`, which it refuses unless such signs stand in
 * quotes.
 */
export function usableFormat(format: string): string {
  const known = LIBRARY_DATES[format];
  if (known) return known;
  return format.replace(/"[^"]*"|\\.|\[[^\]]*\]|上午\/下午|[^\x20-\x7e]+/g, (part) =>
    /^["\\[]|^上午/.test(part) ? part : `"${part}"`,
  );
}
