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
  let rows = new Map<string, ReturnType<typeof pageRow>>();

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
    rows = new Map(pages.map(({ pageId }) => [pageId, rows.get(pageId) ?? pageRow(pageId)]));
    for (const page of pages) rows.get(page.pageId)?.show(page, page.pageId === frontPageId);
    const items: Element[] = [...rows.values()].map(({ item }) => item);
    if (items.length === 0) items.push(element("li", {}, texts.noPages));
    // What is replaced or moved loses the keyboard's focus, and a click that is under way.
    for (const item of [...list.children]) if (!items.includes(item)) item.remove();
    for (const [place, item] of items.entries()) {
      if (list.children[place] !== item) list.insertBefore(item, list.children[place] ?? null);
    }
  }

  function pageRow(pageId: string) {
    const name = element("span", { className: "line" });
    const host = element("small", { className: "line" });
    const button = element("button", { className: "plain", onclick: () => bringToFront(pageId) }, name, host);
    const textButton = actions.button(texts.openText, "small", () => openText(pageId));
    textButton.title = texts.openTextHint;
    const item = element("li", { className: "row" }, button, textButton);
    return {
      item,
      show({ title, url }: LivePage, isInFront: boolean) {
        button.title = url;
        name.textContent = title || url;
        host.textContent = URL.parse(url)?.host || url;
        item.ariaCurrent = String(isInFront);
      },
    };
  }

  async function openText(pageId: string): Promise<void> {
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
