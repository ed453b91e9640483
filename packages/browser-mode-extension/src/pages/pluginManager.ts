// Shown in a store's browser in the place of its list of extensions.
import type { PluginStatusItem } from "@korvane/protocol";
import { askServer } from "../browserServer.ts";
import { element, failedState } from "../element.ts";
import { loadTexts } from "../texts.ts";

const REFRESH_MS = 1000;

const texts = await loadTexts();
const ENDINGS: Record<string, { label: string; tone: string }> = {
  loaded: { label: texts.pluginLoaded, tone: "good" },
  load_unverified: { label: texts.pluginUnverified, tone: "doubtful" },
  failed: { label: texts.pluginFailed, tone: "bad" },
  timed_out: { label: texts.pluginFailed, tone: "bad" },
};
const content = element("div", {});
document.title = `${texts.plugins} · Korvane`;
document.body.append(
  element("main", {}, element("h1", {}, texts.plugins), element("p", {}, texts.pluginsHint), content),
);
await showPlugins();

async function showPlugins(): Promise<void> {
  try {
    const { plugins } = await askServer<{ plugins: PluginStatusItem[] }>("/managed-plugins");
    const rows = plugins.length > 0 ? plugins.map(pluginRow) : [element("li", {}, texts.noPlugins)];
    content.replaceChildren(element("ul", { className: "card" }, ...rows));
    if (plugins.some(({ status }) => !ENDINGS[status])) setTimeout(showPlugins, REFRESH_MS);
  } catch {
    content.replaceChildren(failedState(texts.pluginsFailed, texts.retry, showPlugins));
  }
}

function pluginRow({ name, version, status, errorCode }: PluginStatusItem): HTMLElement {
  const { label, tone } = ENDINGS[status] ?? { label: texts.pluginPreparing, tone: "" };
  return element(
    "li",
    { className: "row" },
    element("div", {}, name, element("small", {}, [version, errorCode].filter(Boolean).join(" · "))),
    element("span", { className: `badge ${tone}` }, label),
  );
}
