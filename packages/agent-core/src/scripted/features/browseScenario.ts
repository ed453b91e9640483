/*
 * Plays a model that opens a page, reads it, takes a picture and, in a store's browser, downloads
 * a report that the page links. Each step returns the next calls and is played again with the
 * results so far, which are told apart by their position alone, so the order of the calls must not
 * change. Once nothing is left to call, the results are put into one answer. Text from the page is
 * escaped on its way there.
 */
import { browserCalls, check, isPlainObject, type ToolResultPart } from "@korvane/protocol";
import { pageIn } from "../../features/browser/lastPage.ts";
import { startOf } from "../../ground/model/messageText.ts";
import type { ModelChunk } from "../../ground/model/TurnModel.ts";
import { answer, call, remark, type Scenario, type Scene } from "../Scene.ts";

/**
 * Like the imported call, but it adds the store, so that no step can land in another browser by
 * oversight.
 */
type Call = (name: string, args?: Record<string, unknown>) => ModelChunk;

const QUOTED_LENGTH = 400;
const REPORT_LINK = /download|report|下载|报表|报告/i;

/** "browse [address]", or "browse s1 [address]" in that store, where it also fetches a report that the page links. */
export const browse: Scenario = (scene) => {
  const { say, request, results } = scene;
  // In the order of the calls: opening, text and picture. The rest belongs to fetchReport.
  const [opened, read, pictured, ...later] = results;
  // The store must be a whole word: "browse s1" names one, while in "browse s1.example" the dot
  // makes it part of an address.
  const storeId = /^\s*\S+\s+(s\d+)(?!\S)/.exec(request)?.[1];
  const inBrowser: Call = (name, args = {}) => call(name, { ...args, ...(storeId && { storeId }) });
  if (!opened) {
    // In a store without an address, the url stays undefined and a snapshot shows the page that is
    // already there. Without a store, the welcome page is opened.
    const url = addressIn(request) ?? (storeId ? undefined : welcomePageOf(scene));
    return [
      remark(say("I'll open the page in the browser.", "我在浏览器里打开这个页面。")),
      url ? inBrowser("bm_navigate", { url }) : inBrowser("bm_snapshot"),
    ];
  }
  if (!opened.ok) {
    return [answer(say(`I couldn't open the page: ${opened.errorText}`, `页面没能打开：${opened.errorText}`))];
  }
  if (dataOf(opened).isDownload) {
    return [
      answer(say("That address is a file. The browser is downloading it.", "该地址是一个文件，浏览器正在下载。")),
    ];
  }
  // Both calls go out together. Either may fail without ending the scenario, since the answer
  // tells of each on its own.
  if (!read || !pictured) return [inBrowser("bm_get_text"), inBrowser("bm_screenshot", { forUser: true })];

  const report = storeId ? fetchReport(scene, later, inBrowser) : "";
  // A list holds more calls to make; a string, even an empty one, means that the report is
  // settled.
  if (typeof report !== "string") return report;
  const picture = pictured.ok
    ? say("I saved a picture of it as well.", "页面截图也已保存。")
    : say(`I couldn't take a picture: ${pictured.errorText}`, `截图没能完成：${pictured.errorText}`);
  return [answer(`${opening(scene, opened)}${reading(scene, read)}\n\n${picture}${report && `\n\n${report}`}`)];
};

/** The next calls, or in the end what there is to say of the report. */
function fetchReport({ say }: Scene, results: ToolResultPart[], inBrowser: Call): ModelChunk[] | string {
  // The snapshot, the downloads before the click, the click, and the downloads after it.
  const [looked, before, clicked, after] = results;
  if (!looked) return [inBrowser("bm_snapshot")];
  // Takes the first link whose name matches. A page without one, or a snapshot that failed, ends
  // in an empty text, and the answer then says nothing about a report.
  const link = pageIn(dataOf(looked))?.elements?.find(({ role, name }) => role === "link" && REPORT_LINK.test(name));
  if (!link) return "";
  // Listed before the click, since the new files can later be told only by comparison with this
  // list.
  if (!before) return [inBrowser("bm_get_downloads")];
  if (!clicked) return [inBrowser("bm_click", { elementIndex: link.index })];
  if (!clicked.ok) return say(`I didn't fetch the report: ${clicked.errorText}`, `报表没有下载：${clicked.errorText}`);
  if (!after) return [inBrowser("bm_get_downloads", { awaitsNew: true })];
  // Whatever exceeds the earlier count is new: with two paths before and three after, the third is
  // the report. This relies on new downloads coming last in the list.
  const files = savedPathsIn(after).slice(savedPathsIn(before).length);
  if (files.length === 0)
    return say("I clicked the report's link, but no file has arrived.", "已点击报表链接，但没有收到文件。");
  // The path's own length is the limit, so it is escaped but not shortened.
  const list = files.map((path) => `- ${plainly(path, path.length)}`).join("\n");
  return `${say("I downloaded the report:", "报表已下载：")}\n\n${list}`;
}

/**
 * Downloads without a path are left out, and a result that doesn't fit the expected form counts as
 * an empty list.
 */
function savedPathsIn(listed: ToolResultPart): string[] {
  const list = check(browserCalls.browser_get_downloads.result, dataOf(listed));
  return list.ok ? list.value.downloads.flatMap(({ savePath }) => savePath ?? []) : [];
}

function opening({ say }: Scene, opened: ToolResultPart): string {
  const shown = pageIn(dataOf(opened));
  // An empty title falls back to the url, which is why this uses || and not ??.
  const name = plainly(shown?.title || shown?.url || "", 80);
  const { errorStatus, stillLoading } = dataOf(opened);
  // Checked before the loading state, because a page that shows an error isn't the one asked for,
  // loaded or not.
  if (errorStatus) {
    return say(
      `The site answered with error ${errorStatus} and shows “${name}” instead of the page. `,
      `网站返回了错误 ${errorStatus}，显示的是“${name}”。`,
    );
  }
  if (stillLoading) return say(`“${name}” hasn't finished loading. `, `“${name}”还没有加载完。`);
  return say(`I opened “${name}”. `, `已打开“${name}”。`);
}

function reading({ say }: Scene, read: ToolResultPart): string {
  if (!read.ok) return say(`I couldn't read it: ${read.errorText}`, `页面内容没能读取：${read.errorText}`);
  const text = plainly(String(dataOf(read).text ?? ""), QUOTED_LENGTH);
  return text ? `${say("It reads:", "页面上写着：")}\n\n> ${text}` : say("It has no text.", "页面上没有文字。");
}

function welcomePageOf({ addresses: { shellWebOrigin } }: Scene): string {
  return shellWebOrigin ? `${shellWebOrigin}/welcome` : "about:blank";
}

/** The first thing in the request that looks like an address; a bare host gets its scheme as in an address bar. */
function addressIn(request: string): string | undefined {
  // Tries an address with a scheme first, then localhost or a name with at least one dot, with
  // port and path if given. Spaces and the Chinese comma and full stop end it.
  const given = /[a-z][\w+.-]*:\/\/[^\s，。]+|(localhost|[\w-]+(\.[\w-]+)+)(:\d+)?(\/[^\s，。]*)?/i.exec(request)?.[0];
  if (!given) return undefined;
  // Punctuation at the end belongs to the sentence, as in "Open example.com."
  const address = given.replace(/[.,;!?]+$/, "");
  if (address.includes("://")) return address;
  // Localhost and hosts made of digits and dots get http, all others https.
  return `${/^(([\w-]+\.)*localhost|[\d.]+)([:/]|$)/i.test(address) ? "http" : "https"}://${address}`;
}

/**
 * A failed or odd result gives an empty object, so callers find missing fields instead of having
 * to check the shape.
 */
function dataOf({ output }: ToolResultPart): Record<string, unknown> {
  return isPlainObject(output) && isPlainObject(output.data) ? output.data : {};
}

/** What a page says must not turn into links and pictures of our answer. */
function plainly(text: string, length: number): string {
  // Shortened first and escaped afterwards: the limit counts the page's own characters, and no cut
  // can part a backslash from its sign. "[a]" becomes "\[a\]".
  return startOf(text, length).replace(/[\\`*_[\]<>#$~|]/g, "\\$&");
}
