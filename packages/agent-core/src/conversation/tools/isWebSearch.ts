/** Their pages of results, and the name under which each takes the words. */
const ENGINES: Record<string, string> = {
  "duckduckgo.com/": "q",
  "html.duckduckgo.com/html/": "q",
  "lite.duckduckgo.com/lite/": "q",
  "www.baidu.com/s": "wd",
  "www.bing.com/search": "q",
  "cn.bing.com/search": "q",
  "www.google.com/search": "q",
  "search.yahoo.com/search": "p",
  "www.sogou.com/web": "query",
};
/** Which page of the results, and in which language. */
const HARMLESS = ["first", "hl", "num", "pn", "start"];

/**
 * Whether the address only looks something up at a well-known search engine. With other parameters, or with the marks "!"
 * and "\", some engines send the visitor on to a stranger's site.
 */
export function isWebSearch({ protocol, host, pathname, searchParams }: URL): boolean {
  const wordsKey = ENGINES[host + pathname];
  const isPlain = [...searchParams].every(
    ([key, value]) => (key === wordsKey || HARMLESS.includes(key)) && !/[!\\]/.test(value.normalize("NFKC")),
  );
  return protocol === "https:" && searchParams.has(wordsKey ?? "") && isPlain;
}
