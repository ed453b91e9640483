import { expect, test } from "vitest";
import type { NativeCdpBrowser } from "./devtools/NativeCdpBrowser.ts";
import { LivePages } from "./LivePages.ts";

test("every page is listed, in the order and with the icons that the extension tells", async () => {
  const live = ["a", "b", "c"].map((pageId, index) => ({ pageId, index, url: "", title: "", active: false }));
  const browser = { listPages: async () => live };
  const pages = new LivePages(async () => browser as typeof browser & NativeCdpBrowser);
  const listed = async () => (await pages.listLivePages("s1")).map(({ pageId, favicon }) => `${pageId} ${favicon}`);
  const tab = (pageId: string, index: number) => ({
    pageId,
    index,
    tabId: index,
    url: "",
    title: "",
    favicon: "icon",
    active: index === 2,
  });

  pages.setNativeTabsSnapshot({ storeId: "s1", tabs: [tab("a", 2), tab("gone", 0), tab("b", 1)] });
  expect([await listed(), pages.activePageRegistry.get("s1")]).toEqual([["b icon", "a icon", "c null"], "a"]);
  pages.forget("s1");
  expect(await listed()).toEqual(["a null", "b null", "c null"]);
});
