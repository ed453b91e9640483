/*
 * Follows the agent through a store as a user sees it: a store that won't open, a picture, a
 * report to download, and a run that is stopped. Requests go in through the composer, and the
 * outcome is read from the last row of the thread, the store's events, the disk and the calls that
 * the services received. In between, the test runs store tools itself to check the overlay that
 * marks a page while the agent works. The order matters, as later steps use the browser and the
 * downloads that earlier ones left.
 */
import { readdirSync, readFileSync } from "node:fs";
import { basename, dirname } from "node:path";
import { expect, test } from "vitest";
import {
  DOWNLOAD_OWNER_FILE,
  resolveStoreProfileDir,
} from "../src/main/browser-mode/runtime/profile/browserFolders.ts";
import { ASSISTANT, sendFromComposer } from "./composerInWindow.ts";
import { connectToProfile, findPage, STEERABLE_BROWSERS } from "./extensionInBrowser.ts";
import { launchWithPanel, sendInNewSession, THREAD } from "./panelInWindow.ts";
import { runStoreTool, storeEvents } from "./storesInWindow.ts";
import { threadRows } from "./threadInWindow.ts";

const SHOP = "sellercentral.amazon.com";
const SLOW = { timeout: 60_000 };

test("the agent opens a store, reads it, fetches its report, stops when told, and says why a store won't open", async () => {
  const { page, services, paths } = await launchWithPanel({ env: STEERABLE_BROWSERS });
  const lastRow = async () => (await threadRows(page)).at(-1) ?? "";
  // Asked for before the first request, so that the stages of the opening are among the events
  // counted below.
  await storeEvents(page, "s1");

  await sendFromComposer(page, "browse s4");
  await expect.poll(lastRow, SLOW).toContain("I couldn't open the page: 该账号绑定的设备已过期");

  await sendInNewSession(page, "browse s1");
  await expect.poll(lastRow, SLOW).toMatch(/I opened “.*I saved a picture/);
  // One opening passes through six stages, and a second opening of s1 would add to them. Events
  // without a stage don't count.
  expect((await storeEvents(page, "s1")).filter((event) => "stage" in event)).toHaveLength(6);

  await sendInNewSession(page, `browse s1 ${SHOP}/orders`);
  await expect.poll(lastRow, SLOW).toMatch(/I opened “sellercentral\.amazon\.com.*I downloaded the report/);
  const { downloads } = Object(await runStoreTool(page, "s1", "browser_get_downloads"));
  expect(downloads).toMatchObject([{ state: "completed" }]);
  // Splitting the row at the path gives two pieces when the path occurs exactly once; none would
  // give one piece, and a repeated path three.
  const { savePath } = downloads[0];
  // The answer's last words may still be coming.
  await expect.poll(async () => (await lastRow()).split(savePath)).toHaveLength(2);
  // Apart from the owner file, the report must be alone in its folder, under the very name that
  // the tool gave.
  const files = readdirSync(dirname(savePath)).filter((name) => name !== DOWNLOAD_OWNER_FILE);
  expect([files, readFileSync(savePath, "utf8")]).toEqual([[basename(savePath)], expect.stringContaining("sku,units")]);
  // An image element alone proves nothing: its natural width stays 0 until the picture has loaded.
  const showsPicture = (thread: string) =>
    [...document.querySelectorAll<HTMLImageElement>(`${thread} img[src*=screenshot]`)].some(
      (it) => it.naturalWidth > 0,
    );
  await expect.poll(() => page.evaluate(showsPicture, THREAD)).toBe(true);

  const browser = await connectToProfile(resolveStoreProfileDir(paths.userDataDir, { companyId: "c1", storeId: "s1" }));
  // Those of the agent go.
  await runStoreTool(page, "s1", "browser_new_tab", { url: `https://${SHOP}/watched` });
  // This tab is opened by the test and not by the agent, so it stays there to be watched until the
  // end.
  const shop = await findPage(browser, "/watched");
  const hasOverlay = () => shop.evaluate(() => document.querySelector("#__kv_agent_overlay__") !== null);
  await expect.poll(hasOverlay).toBe(false);

  const bare = await runStoreTool(page, "s1", "browser_screenshot");
  await runStoreTool(page, "s1", "browser_show_overlay");
  await expect.poll(hasOverlay).toBe(true);
  // The picture taken with the overlay on equals the one without, so what the agent sees is not
  // covered by its own marker.
  expect(await runStoreTool(page, "s1", "browser_screenshot")).toEqual(bare);
  await runStoreTool(page, "s1", "browser_hide_overlay");
  await expect.poll(hasOverlay).toBe(false);

  // A page that waits for its next document answers no script, so the overlay is watched in a second tab.
  await runStoreTool(page, "s1", "browser_new_tab");
  // The shop never answers this address, which keeps the agent in the middle of opening a page
  // until it is stopped.
  services.addFault({ path: "/silent", hang: true });
  await sendInNewSession(page, `browse s1 ${SHOP}/silent`);
  await expect.poll(hasOverlay).toBe(true);
  await page.click(`${ASSISTANT} button[aria-label=Stop]`);
  await page.waitFor(`${ASSISTANT} button[aria-label=Send]`);
  await expect.poll(hasOverlay).toBe(false);
  // A run that the user stops must not end in the message for a page that failed to open.
  expect(await lastRow()).not.toContain("open the page:");

  // Two lookaheads from the start of the text, so the two events may have been sent in either
  // order. The second ties the click to the store's name within one object.
  await expect
    .poll(() => JSON.stringify(services.calls({ service: "analytics" })), SLOW)
    .toMatch(/^(?=.*brower_channel_console_entered)(?=.*"browser_click"[^}]*Acme US)/s);
}, 240_000);
