/*
 * Small shopping tasks that chain several browser tools and throw as soon as an outcome is wrong.
 * Controls are found by name, and the tasks that lead to another page wait for its title before
 * they read the text, or they could still meet the first page.
 */
import assert from "node:assert/strict";
import { BROWSER_TOOLS } from "@korvane/protocol";
import type { TrialBrowser } from "./TrialBrowser.ts";
import { REPORT } from "./TrialShop.ts";

/** What a person would send the agent for, done with its tools. Each begins on the shop's first page. */
export const errands: Record<string, (browser: TrialBrowser) => Promise<void>> = {
  async "find a price"(browser) {
    await click(browser, "Green tea");
    await browser.until(`document.title === "Green tea"`);
    const text = await browser.ask(BROWSER_TOOLS.GET_TEXT, {});
    assert(String(text).includes("9.50"), "The price isn't there");
  },
  async "fill in an order"(browser) {
    const { index } = await browser.element("Amount");
    await browser.ask(BROWSER_TOOLS.TYPE, { elementIndex: index, text: "12" });
    await click(browser, "Order");
    await browser.until(`document.title === "Receipt"`);
    const text = await browser.ask(BROWSER_TOOLS.GET_TEXT, {});
    // The receipt puts the amount through Number, so a field left empty would read "0 boxes
    // ordered".
    assert(text === "12 boxes ordered", `The receipt says something else: ${text}`);
  },
  async "download the orders"(browser) {
    // The click goes in as a function, so it hasn't happened yet when download is called.
    assert((await browser.download(() => click(browser, "Orders"))) === REPORT, "The file has another content");
  },
};

async function click(browser: TrialBrowser, name: string): Promise<void> {
  const { index } = await browser.element(name);
  await browser.ask(BROWSER_TOOLS.CLICK, { elementIndex: index });
}
