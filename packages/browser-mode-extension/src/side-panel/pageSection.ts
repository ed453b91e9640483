import type { LivePage, PageContent } from "@korvane/protocol";
import { askServer, tellServer } from "../browserServer.ts";
import { chrome } from "../chrome.ts";
import { element, failedState } from "../element.ts";
import type { ExtensionMessage } from "../messages.ts";
import { oneAtATime } from "../oneAtATime.ts";
import { knownTabs } from "../pageIds.ts";
import type { Texts } from "../texts.ts";
import type { Actions } from "./Actions.ts";
import type { FileSection } from "./FileSection.ts";

/** The browser's pages as the application sees them. */
export function pageSection(texts: Texts, actions: Actions, files: FileSection): HTMLElement {
  const content = element("div", {});
  const list = element("ul", { className: "card" });
  let shown = "";

  const refresh = oneAtATime(async () => {
    try {
      const { pages } = await askServer<{ pages: LivePage[] }>("/pages");
      const [inFront] = await knownTabs({ active: true, currentWindow: true });
      show(pages, inFront?.pageId);
    } catch {
      content.replaceChildren(failedState(texts.pagesFailed, texts.retry, refresh));
    }
  });

  function show(pages: LivePage[], frontPageId: string | undefined): void {
    if (!list.isConnected) content.replaceChildren(list);
    // New rows would take the keyboard's focus, and a click that is under way.
    const wanted = JSON.stringify(pages.map(({ pageId, title, url }) => [pageId, title, url]));
    if (wanted !== shown) {
      list.replaceChildren(...(pages.length > 0 ? pages.map(pageRow) : [element("li", {}, texts.noPages)]));
    }
    shown = wanted;
    for (const row of list.children) row.ariaCurrent = String(row.id === frontPageId);
  }

  function pageRow({ pageId, title, url }: LivePage): HTMLElement {
    const name = element(
      "button",
      { className: "plain", title: url, onclick: () => bringToFront(pageId) },
      element("span", { className: "line" }, title || url),
      element("small", { className: "line" }, URL.parse(url)?.host || url),
    );
    const handOverButton = actions.button(texts.handOver, "small", () => handOver(pageId));
    handOverButton.title = texts.handOverHint;
    return element("li", { id: pageId, className: "row" }, name, handOverButton);
  }

  async function handOver(pageId: string): Promise<void> {
    const { title, url, text } = await askServer<PageContent>("/pages/content", { pageId });
    const name = `${URL.parse(url)?.hostname || "page"}.txt`;
    const path = await files.save(new File([`${title}\n${url}\n\n${text}\n`], name));
    await tellServer("/open-path", { path });
    // Only counted: the page has been handed over either way.
    tellServer("/tabs-shared", { pageRefCount: 1 }).catch(console.warn);
  }

  chrome.runtime.onMessage.addListener((message) => {
    if ((message as ExtensionMessage).type === "tabs-reported") refresh();
  });
  refresh();
  return element("section", { className: "stack", ariaLabel: texts.pages }, element("h2", {}, texts.pages), content);
}

async function bringToFront(pageId: string): Promise<void> {
  const tab = (await knownTabs()).find((known) => known.pageId === pageId);
  if (!tab) return;
  await chrome.tabs.update(tab.id, { active: true });
  await chrome.windows.update(tab.windowId, { focused: true });
}
