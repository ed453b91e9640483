export type Language = "en" | "zh-CN";

/** Who reads a page: picks one of a text's two versions. */
export interface Reader {
  language: Language;
  say(english: string, chinese: string): string;
}

/** What a call tells about its reader. */
interface Asking {
  world: { language: Language };
  request: { header(name: string): string | undefined };
}

export const readerIn = (language: Language): Reader => ({
  language,
  say: (english, chinese) => (language === "en" ? english : chinese),
});

/**
 * In the language that the browser asks for. Without its language package, which many systems leave out, it asks for
 * English: so on a Chinese system everybody reads Chinese.
 */
export function readerOf({ world, request }: Asking): Reader {
  const asksForChinese = /^zh\b/i.test(request.header("accept-language") ?? "");
  return readerIn(asksForChinese ? "zh-CN" : world.language);
}

/** As the environment names it. */
export function systemLanguage(): Language {
  return /^zh\b/i.test(Intl.DateTimeFormat().resolvedOptions().locale) ? "zh-CN" : "en";
}
