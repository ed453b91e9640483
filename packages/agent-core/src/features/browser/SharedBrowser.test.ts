import { expect, test } from "vitest";
import type { ToolRun } from "../../conversation/tools/Tool.ts";
import type { AskBrowser } from "./BrowserLine.ts";
import { SharedBrowser } from "./SharedBrowser.ts";

test("a session follows the person into another tab, unless another session is at work there", async () => {
  const pageIds = ["first", "the person's"];
  let current = 0;
  const ask: AskBrowser = async (tool, params) => {
    if (tool === "browser_new_tab") current = pageIds.push("new") - 1;
    if (tool === "browser_switch_tab") current = Object(params).index;
    return pageIds.map((pageId, index) => ({ pageId, index, url: "", title: "", active: index === current }));
  };
  const browser = new SharedBrowser();
  const { signal } = new AbortController();
  async function tabOf(sessionId: string) {
    await browser.enterOwnTab({ turn: { sessionId }, signal } as ToolRun, ask);
    return pageIds[current];
  }

  expect([await tabOf("a"), await tabOf("b")]).toEqual(["first", "new"]);
  current = 0;
  expect([await tabOf("b"), await tabOf("a")]).toEqual(["new", "first"]);
  current = 1;
  expect([await tabOf("a"), await tabOf("b")]).toEqual(["the person's", "new"]);
});
