import { PRICE_TRACKER_BOX_URL } from "@korvane/protocol";
import { expect, test, vi } from "vitest";
import { CdpTargetInfo, listTargets } from "../src/main/browser-mode/runtime/devtools/targets/targetInfo.ts";
import { resolveStoreProfileDir } from "../src/main/browser-mode/runtime/profile/browserFolders.ts";
import {
  type BrowserPage,
  connectToProfile,
  findPage,
  findSidePanel,
  pageOf,
  STEERABLE_BROWSERS,
  untilAnswered,
} from "./extensionInBrowser.ts";
import { launchKorvane } from "./launchKorvane.ts";
import { openStore } from "./storesInWindow.ts";

const SLOW = { timeout: 30_000, interval: 200 };
const OFFER = "#__kv_plugin_login__";

function middleOf(selector: string) {
  const box = document.querySelector(selector)?.getBoundingClientRect();
  return box && { x: box.x + box.width / 2, y: box.y + box.height / 2 };
}

const fieldsOf = (page: BrowserPage) =>
  page.evaluate(() => [...document.querySelectorAll("input")].map(({ value }) => value));

test("a plugin's login is filled at a click, on its page and in the box, and never into a field that can't be seen", async () => {
  const allowedDomains = ["amazon.com", "demo-plugin.example"];
  const app = await launchKorvane({
    signIn: true,
    env: STEERABLE_BROWSERS,
    prepare: ({ services }) => services.patchState({ stores: { s1: { hasDemoPlugin: true, allowedDomains } } }),
  });
  await openStore(app.page, "s1");
  const browser = await connectToProfile(
    resolveStoreProfileDir(app.paths.userDataDir, { companyId: "c1", storeId: "s1" }),
  );
  const tab = await findPage(browser, "/security-check");
  await findSidePanel(browser);

  async function click(frame: BrowserPage, selector: string) {
    const point = await frame.evaluate(middleOf, selector);
    if (point) await browser.clickByCoordinates(frame.pageId, point.x, point.y);
  }
  /** A busy machine may use up a request's time; a person would click again too. */
  async function showOffer(frame: BrowserPage, field: string) {
    await vi.waitFor(async () => {
      await frame.evaluate(() => document.querySelector<HTMLElement>(":focus")?.blur());
      await click(frame, field);
      await vi.waitUntil(() => frame.evaluate(middleOf, OFFER), { timeout: 6000 });
    }, SLOW);
  }
  async function fill(frame: BrowserPage, field: string, expected: string[]) {
    await vi.waitFor(async () => {
      await showOffer(frame, field);
      await click(frame, OFFER);
      await expect.poll(() => fieldsOf(frame), { timeout: 8000 }).toEqual(expected);
    }, SLOW);
  }

  await browser.navigate(tab.pageId, "https://demo-plugin.example/login");
  await untilAnswered(() => tab.evaluate(middleOf, "#password"));
  for (const hiding of ["opacity:0", "height:0;overflow:clip", "position:fixed;left:-9999px"]) {
    const styleForm = (style: string) => tab.evaluate((text) => document.forms[0]?.setAttribute("style", text), style);
    await showOffer(tab, "#password");
    const offered = await tab.evaluate(middleOf, OFFER);
    await styleForm(hiding);
    await click(tab, OFFER);
    // The button's new text is wider.
    await expect.poll(async () => (await tab.evaluate(middleOf, OFFER))?.x, SLOW).toBeGreaterThan(offered?.x ?? 0);
    expect(await fieldsOf(tab), hiding).toEqual(["", ""]);
    await styleForm("");
  }
  const twin = pageOf(browser, await browser.createPage("https://demo-plugin.example/login"));
  await untilAnswered(() => twin.evaluate(middleOf, "#password"));
  await click(twin, "#password");
  await browser.activatePage(tab.pageId);
  await fill(tab, "#account", ["acme-demo", ""]);
  await fill(tab, "#password", ["acme-demo", "local-demo"]);
  expect(await fieldsOf(twin)).toEqual(["", ""]);

  await browser.navigate(tab.pageId, "https://www.amazon.com/product");
  const { targetId } = await untilAnswered(async () => {
    const targets = CdpTargetInfo.array().parse(await listTargets(browser.connection));
    return targets.find(({ url }) => url === PRICE_TRACKER_BOX_URL);
  });
  const box = pageOf(browser, targetId);
  await untilAnswered(() => box.evaluate(middleOf, "#password"));
  // The box lies in the page's corner, so its points are the page's.
  await fill({ ...box, pageId: tab.pageId }, "#password", ["", "local-demo"]);
});
