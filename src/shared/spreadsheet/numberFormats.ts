/** The system's own short date isn't known here, and the library's "6/2/25" can be read in two ways. */
const SHORT_DATE = "yyyy-mm-dd";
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

/** By the library's names. */
const WEEKDAYS: Record<string, string> = {
  Sun: "日",
  Mon: "一",
  Tue: "二",
  Wed: "三",
  Thu: "四",
  Fri: "五",
  Sat: "六",
};

type Format = (code: string, value: number) => string;

/** Literal text, what isn't shown, what stands in brackets, the parts of a date or time, and single signs. */
const TOKENS =
  /"[^"]*"|\\.|![.,]|[_*].|\[[^\]]*\]|General|G\/通用格式|E[+-]|AM\/PM|A\/P|上午\/下午|s+(?:\.0+)?|([ymdhea])\1*|./giu;
const DIGIT = /^[0#?]$/;
const PART_OF_NUMBER = /^(?:[0-9#?.,/ ]|E[+-])$/i;
const PART_OF_DATE = /^(?:[ymdhse]|aaa|A\/P|AM|上午)/i;

/**
 * A number as office programs show it, which some files say themselves. `format` is the library's own function. It
 * chooses the section, and knows digits and dates, but refuses or misreads most signs around them, unless they stand in
 * quotes.
 */
export function formatNumber(format: Format, code: string, value: number, shown?: string): string {
  if (shown !== undefined) return shown;
  const sections: string[][] = [[]];
  for (const token of (LIBRARY_DATES[code] ?? code).match(TOKENS) ?? []) {
    if (token === ";") sections.push([]);
    else sections.at(-1)?.push(token);
  }
  const ofNumbers = sections.filter((section) => !section.includes("@"));
  const limits = ofNumbers.map((section) => section.find((it) => /^\[[<=>]/.test(it)));
  const names = limits.map((limit = "", index) => `${limit}"${index}"`);
  const sectionOf = (number: number) => Number(format(names.join(";"), number));
  const chosen = sectionOf(value);
  const section = ofNumbers[chosen] ?? ["General"];

  // The section that begins below zero has signs of its own. One that begins at -1,000 has them if it writes them.
  const { MIN_VALUE } = Number;
  const lacksSign =
    value < 0 &&
    (chosen === sectionOf(MIN_VALUE) ||
      (chosen !== sectionOf(-MIN_VALUE) && !section.some((token) => /^["\\]?[-(]/.test(token))));
  // The library rounds halves upwards, also below zero.
  let toShow = Math.abs(value);
  const lastDigit = section.findLastIndex((token) => DIGIT.test(token));
  const isPart = lastDigit < 0 ? PART_OF_DATE : PART_OF_NUMBER;
  const isChinese = section.some((token) => /^\[\$-(?:\w*804|zh-CN)/i.test(token));
  const usable = section.map((token, index) => {
    if (/^G(?:eneral|\/)/i.test(token)) return Number.isSafeInteger(value) ? "0" : '""General';
    if (/^(?:\*.|\[\$-)/.test(token)) return "";
    if (/^(?:["\\_].|\[.)/.test(token)) return token;
    if (token === "%") toShow *= 100;
    if (token === "," && lastDigit >= 0 && index > lastDigit) {
      toShow /= 1000;
      return "";
    }
    if (isPart.test(token) && (/^a{3}/i.test(token) || (isChinese && /^d{3}/i.test(token)))) {
      const weekday = WEEKDAYS[format("ddd", toShow)];
      return `"${token.length > 3 ? "星期" : /^d/i.test(token) ? "周" : ""}${weekday}"`;
    }
    if (isPart.test(token)) return token;
    return `"${token.replace(/^!/, "")}"`;
  });
  // The library rounds what the computer holds, which for 1.275 is a trace less.
  if (lastDigit >= 0 && !Number.isInteger(toShow)) toShow = Number(toShow.toPrecision(15)) * (1 + 2 * Number.EPSILON);
  const text = format(usable.join(""), toShow);
  return lacksSign && /[1-9]/.test(text) ? `-${text}` : text;
}

/** For whoever calculates with it: a date has its year, and a number that is shown rounded or in thousands stands whole. */
export function exactNumber(format: Format, code: string, value: number, given?: string): string {
  const tokens: string[] = code.match(TOKENS) ?? [];
  const isDuration = tokens.some((it) => /^\[[hms]+\]$/i.test(it));
  if (isDuration || (!tokens.some((it) => DIGIT.test(it)) && tokens.some((it) => PART_OF_DATE.test(it)))) {
    const day = value % 1 ? `${SHORT_DATE} hh:mm:ss` : SHORT_DATE;
    return formatNumber(format, isDuration || value < 1 ? "[h]:mm:ss" : day, value) || String(value);
  }
  // Of a longer one, only these digits are known. An order's number would be another one.
  if (Number.isInteger(value) && !Number.isSafeInteger(value)) return value.toExponential(14);
  // "00123" and "$9.50" stay. Where digits or the sign are missing, the number takes the text's place, or stands beside a unit.
  const shown = formatNumber(format, code, value, given).trim();
  const exact = Number.isInteger(value) ? value : Number(value.toPrecision(15));
  const digits = Number.parseFloat(shown.replace(/[^\d.]/g, ""));
  if (digits === Math.abs(exact) && (value >= 0 || /[-(]/.test(shown))) return shown;
  return /[^-\d.,\s]/.test(shown) ? `${shown} (${exact})` : String(exact);
}
