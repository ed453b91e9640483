import { isPlainObject, type ToolResultPart } from "@korvane/protocol";
import { startOf } from "../../ground/model/messageText.ts";
import { answer, call, remark, type Scenario, type Scene } from "../Scene.ts";

const QUOTED_LENGTH = 400;

export const browse: Scenario = (scene) => {
  const {
    say,
    results: [opened, read, pictured],
  } = scene;
  if (!opened) {
    return [
      remark(say("I'll open the page in the browser.", "我在浏览器里打开这个页面。")),
      call("bm_navigate", { url: addressFor(scene) }),
    ];
  }
  if (!opened.ok) {
    return [answer(say(`I couldn't open the page: ${opened.errorText}`, `页面没能打开：${opened.errorText}`))];
  }
  if (!read || !pictured) return [call("bm_get_text", {}), call("bm_screenshot", {})];

  const picture = pictured.ok
    ? say("I saved a picture of it as well.", "页面截图也已保存。")
    : say(`I couldn't take a picture: ${pictured.errorText}`, `截图没能完成：${pictured.errorText}`);
  return [answer(`${opening(scene, opened)}${reading(scene, read)}\n\n${picture}`)];
};

function opening({ say }: Scene, opened: ToolResultPart): string {
  const name = plainly(textIn(opened, "title") || textIn(opened, "url"), 80);
  const { errorStatus, stillLoading } = dataOf(opened);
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
  const text = plainly(textIn(read, "text"), QUOTED_LENGTH);
  return text ? `${say("It reads:", "页面上写着：")}\n\n> ${text}` : say("It has no text.", "页面上没有文字。");
}

/** The first thing in the request that looks like an address; a bare host gets its scheme as in an address bar. */
function addressFor({ request, addresses: { shellWebOrigin } }: Scene): string {
  const given = /[a-z][\w+.-]*:\/\/[^\s，。]+|(localhost|[\w-]+(\.[\w-]+)+)(:\d+)?(\/[^\s，。]*)?/i.exec(request)?.[0];
  if (!given) return shellWebOrigin ? `${shellWebOrigin}/welcome` : "about:blank";
  const address = given.replace(/[.,;!?]+$/, "");
  if (address.includes("://")) return address;
  return `${/^(([\w-]+\.)*localhost|[\d.]+)([:/]|$)/i.test(address) ? "http" : "https"}://${address}`;
}

function dataOf({ output }: ToolResultPart): Record<string, unknown> {
  return isPlainObject(output) && isPlainObject(output.data) ? output.data : {};
}

function textIn(result: ToolResultPart, key: string): string {
  const value = dataOf(result)[key];
  return typeof value === "string" ? value : "";
}

/** What a page says must not turn into links and pictures of our answer. */
function plainly(text: string, length: number): string {
  return startOf(text, length).replace(/[\\`*_[\]<>#$~|]/g, "\\$&");
}
