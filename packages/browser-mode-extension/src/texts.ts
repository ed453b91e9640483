import { askLanguage } from "./browserServer.ts";

const en = {
  standardBrowser: "Standard browser",
  noStore: "This browser belongs to no store.",
  agentAtWork: "The agent is working in this browser.",
  newChat: "New chat in Korvane",
  pages: "Pages",
  noPages: "No pages are open.",
  pagesFailed: "The pages couldn't be listed.",
  openText: "Open text",
  openTextHint: "Open this page's text in Korvane",
  files: "Files",
  filesHint: "Choose a file, or paste one here, to open it in Korvane or use its path in a chat.",
  chooseFile: "Choose file",
  chooseFolder: "Choose folder",
  openInKorvane: "Open in Korvane",
  showInFolder: "Show in folder",
  closeBrowser: "Close browser",
  retry: "Retry",
  unreachable: "Korvane doesn't answer. Check that it is running.",
  refused: "Korvane couldn't do that. Try again.",
  tooLarge: "The file is larger than 25 MB. Choose it instead of pasting it.",
  pageGone: "That page has been closed.",
  plugins: "Plugins",
  pluginsHint: "Your company chooses the plugins of this store. Ask an administrator to add or remove one.",
  noPlugins: "This store has no plugins.",
  pluginsFailed: "The plugins couldn't be listed.",
  pluginLoaded: "Running",
  pluginPreparing: "Preparing",
  pluginUnverified: "Not confirmed",
  pluginFailed: "Not available",
  passwordsBlocked: "Saved passwords are turned off",
  passwordsBlockedHint:
    "Korvane keeps this store's sign-in and fills it in for you. The browser neither saves nor shows passwords.",
};

const zh: Texts = {
  standardBrowser: "普通浏览器",
  noStore: "此浏览器不属于任何店铺。",
  agentAtWork: "智能体正在操作此浏览器。",
  newChat: "在 Korvane 中新建对话",
  pages: "页面",
  noPages: "没有打开的页面。",
  pagesFailed: "无法获取页面列表。",
  openText: "打开文字",
  openTextHint: "在 Korvane 中打开此页面的文字",
  files: "文件",
  filesHint: "选择文件或粘贴到此处，即可在 Korvane 中打开，或在对话中使用其路径。",
  chooseFile: "选择文件",
  chooseFolder: "选择文件夹",
  openInKorvane: "在 Korvane 中打开",
  showInFolder: "在文件夹中显示",
  closeBrowser: "关闭浏览器",
  retry: "重试",
  unreachable: "Korvane 没有响应，请确认它正在运行。",
  refused: "Korvane 未能完成此操作，请重试。",
  tooLarge: "文件超过 25 MB，请改用“选择文件”。",
  pageGone: "该页面已关闭。",
  plugins: "插件",
  pluginsHint: "此店铺的插件由企业统一配置。如需添加或移除，请联系管理员。",
  noPlugins: "此店铺没有插件。",
  pluginsFailed: "无法获取插件列表。",
  pluginLoaded: "运行中",
  pluginPreparing: "准备中",
  pluginUnverified: "未确认",
  pluginFailed: "不可用",
  passwordsBlocked: "密码管理已停用",
  passwordsBlockedHint: "此店铺的登录信息由 Korvane 保管并自动填写。浏览器不会保存或显示密码。",
};

export type Texts = typeof en;

/** In the application's language, which becomes the page's. */
export async function loadTexts(): Promise<Texts> {
  const language = await askLanguage();
  document.documentElement.lang = language;
  return textsIn(language);
}

export function textsIn(language: "en" | "zh-CN"): Texts {
  return language === "zh-CN" ? zh : en;
}
