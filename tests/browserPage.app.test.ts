/*
 * Follows the window's browser page and its traffic monitor while stores and the standard browser
 * start, fail and close. The tests take the application from one shared launcher and steer the
 * service behind it through `services`: patches change what it reports, and faults hold, drop or
 * fail chosen requests. Results are polled from button labels, screen text and table rows, because
 * they appear some time after the action that causes them.
 */
import { once } from "node:events";
import { get } from "node:http";
import { chatRequest } from "@korvane/agent-core/testing";
import type { TestPage } from "@korvane/shell/testing";
import { expect, test } from "vitest";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { connect, run } from "./chatInWindow.ts";
import { focusComposer } from "./composerInWindow.ts";
import { openPage } from "./navigationInWindow.ts";
import { clickOn, screenText, untilGone, untilShown } from "./onScreen.ts";
import { shareKorvane } from "./shareKorvane.ts";
import { openStore, runStoreTool } from "./storesInWindow.ts";

const SLOW = { timeout: 40_000 };
/**
 * The cookie request belongs to the third launch step. One fault leaves it hanging to hold the
 * launch there, and another fails it once.
 */
const COOKIES = { path: "/browser/v1/browser-management/shops/s1/envs/*/cookies", method: "GET" };
const S1 = "tr[data-store=s1]";

const launch = shareKorvane({
  signIn: true,
  env: { KORVANE_STORE_HEARTBEAT_MS: "500", KORVANE_AGENT_SPEED: "0" },
});

/**
 * The selector travels as an argument because the function runs in the page. A row's cells come
 * back joined without a separator, which is why expected rows read like
 * "localhostDIRECTDOMAINd:localhost".
 */
const textsOf = (page: TestPage, selector: string) =>
  page.evaluate((wanted) => [...document.querySelectorAll(wanted)].map(({ textContent }) => textContent), selector);
const buttonsOfS1 = (page: TestPage) => textsOf(page, `${S1} button`);
const launchSteps = (page: TestPage) =>
  page.evaluate(() => [...document.querySelectorAll("[role=dialog] li")].map(({ ariaLabel }) => ariaLabel));

test("a store's launch shows its steps, says where it failed, and says why the service closed it", async () => {
  const { page, services } = await launch();
  services.patchState({ stores: { s3: { envs: { e3: { launchable: false } } } } });
  await openPage(page, "browser");
  // Hovering is enough: the reason has to show without a click on a button that can't launch.
  await page.movePointer("tr[data-store=s3] button");
  await untilShown(page, "No IP device is bound");
  expect(await accessibilityFaults(page, '[aria-label="Workspace"]')).toEqual([]);

  // While the request hangs, the launch stands still at step 3 of 6, so the list can be compared
  // as a whole. The returned function lifts the fault.
  const letCookiesThrough = services.addFault({ ...COOKIES, hang: true });
  await focusComposer(page);
  await page.type("Half a message");
  await page.click(`${S1} button`);
  await expect.poll(() => screenText(page), SLOW).toContain("Step 3 of 6");
  await clickOn(page, "View launch details");
  await expect
    .poll(() => launchSteps(page))
    .toEqual([
      "Requesting launch permission — completed",
      "Preparing browser plugins — completed",
      "Syncing browser data — in progress",
      "Establishing secure tunnel — pending",
      "Checking browser kernel — pending",
      "Launching browser — pending",
    ]);
  await clickOn(page, "Cancel launch");
  await untilGone(page, "Opening Acme US");
  // Lifted only after the cancelled launch has left the screen. Any earlier, the launch could move
  // on to its next step.
  letCookiesThrough();

  const bringKernelStoreBack = services.addFault({ path: "/browser-kernel/*", drop: "before" });
  await page.click(`${S1} button:first-child:enabled`);
  await expect.poll(() => screenText(page), SLOW).toContain("Failed at: Checking browser kernel");
  // The kernel fault is lifted before the retry, which would otherwise fail at that step again.
  // The cookie fault applies to one request, so it meets only the retry.
  bringKernelStoreBack();
  services.addFault({ ...COOKIES, status: 500, times: 1 });
  await clickOn(page, "Retry");
  await expect.poll(() => screenText(page), SLOW).toContain("Open Acme US without its saved sign-in?");
  await clickOn(page, "Open without cookies");
  await expect.poll(() => buttonsOfS1(page), SLOW).toEqual(["Switch", "Stop"]);
  await untilGone(page, "Opening Acme US");

  services.patchState({ stores: { s1: { accessRefused: true, name: "Acme Retired" } } });
  // Nothing is clicked after the patch: the window has to learn of the refusal while the store
  // runs.
  await expect.poll(() => screenText(page), SLOW).toContain("Access to this environment was revoked");
  await untilShown(page, "Acme Retired");
  expect(await buttonsOfS1(page)).toEqual(["Launch", "Clear cache"]);
  // The next test opens this store, so its access is given back.
  services.patchState({ stores: { s1: { accessRefused: false } } });
});

test("the monitor shows each request with its route, and follows rules and running stores", async () => {
  const app = await launch();
  const { page, services } = app;
  await openPage(page, "browser");
  await page.click('button[aria-label="Open traffic monitor"]');
  const monitor = app.test.page(1);
  await untilShown(monitor, "浏览器调试面板");

  await monitor.click("[data-tab=routing]");
  await untilShown(monitor, "Server rules");
  services.patchState({ routingRules: { c1: [{ type: "DOMAIN", value: "localhost", action: "DIRECT" }] } });
  await clickOn(monitor, "Update rules");
  // Panels of other tabs stay in the document but hidden, so only rows of the visible one count.
  const rows = () => textsOf(monitor, "[role=tabpanel]:not([hidden]) tbody tr");
  await expect.poll(rows).toEqual(["localhostDIRECTDOMAINd:localhost"]);

  await monitor.click("[data-tab=proxy]");
  await openStore(page, "s1");
  await expect.poll(() => buttonsOfS1(page)).toEqual(["Switch", "Stop"]);
  await runStoreTool(page, "s1", "browser_navigate", { url: "https://sellercentral.amazon.com/" });
  // Its rule sends this one the direct road, where a private address is refused.
  const { runtimes } = await page.call("browserModeAPI.getSnapshot");
  const [answer] = await once(
    get({ host: "127.0.0.1", port: runtimes.at(-1).port, path: "http://localhost:9/" }),
    "response",
  );
  // Reads the unused body to its end, so that the connection is released.
  answer.resume();
  await clickOn(monitor, "DIRECT");
  // Rows without text are dropped, then exactly one must remain. The store's own traffic would add
  // rows if the route filter let it through.
  await expect
    .poll(async () => (await rows()).filter(Boolean))
    .toEqual([expect.stringContaining("localhostHTTPDIRECT")]);
  // The route filter is reset first, since the row looked for next went through the proxy and
  // "DIRECT" would hide it.
  await clickOn(monitor, "全部");
  await monitor.click('input[placeholder="筛选域名"]');
  await monitor.type("sellercentral");
  await expect.poll(rows).toContainEqual(expect.stringContaining("sellercentral.amazon.comCONNECTPROXY"));

  await monitor.click("[data-tab=console]");
  await monitor.click('input[placeholder="筛选日志"]');
  // Typed with capitals while the log line is in lower case, so the filter has to ignore case.
  await monitor.type("Launch Requested");
  await untilShown(monitor, "[browser-lifecycle] launch requested");
  await monitor.click("[data-tab=network]");
  await expect.poll(rows).toContainEqual(expect.stringContaining("GET"));

  // The store was opened after the monitor.
  await monitor.click("[data-tab=tools]");
  await monitor.click('[aria-label="目标"]');
  // Waits for the store's entry, because until it is listed the last option would be a different
  // target.
  await untilShown(monitor, "store/s1");
  await monitor.click("[role=option]:last-child");
  await clickOn(monitor, "运行工具");
  await untilShown(monitor, "result");
  await monitor.close();
});

// The page is opened before the agent runs and isn't opened again, so the change to "Browser open"
// has to reach a page already on screen.
test("the standard browser shows as open when the agent has started it", async () => {
  const app = await launch();
  await openPage(app.page, "browser");
  await untilShown(app.page, "Open standard browser");
  await connect(app);
  await run(app, chatRequest("browse"));
  await untilShown(app.page, "Browser open");
});
