/*
 * Checks how the window deals with closing, the tray, links, notifications and the blur behind
 * dialogs. What leaves the page, such as an opened address or a notification, is read from the
 * records of the application's test control. A mark set on the page's `window` object tells
 * whether the page was merely hidden or loaded anew. Most cases use the shared launcher; those
 * that need another state or other browser flags start an application of their own.
 */
import { expect, test } from "vitest";
import { type Korvane, launchKorvane } from "./launchKorvane.ts";
import { clickOn } from "./onScreen.ts";
import { dialogsShown, reportedCodes, untilVisible } from "./processWatching.ts";
import { shareKorvane } from "./shareKorvane.ts";

const launch = shareKorvane();

/**
 * Keeps the order of recording. The parameter `test` is the application's control and hides
 * vitest's `test` in here.
 */
const recorded = async ({ test }: Korvane, kind: string) =>
  (await test.recorded()).filter((record) => record.kind === kind).map(({ data }) => data);

/** The page loses this mark when it is loaded anew. */
const markPage = ({ page }: Korvane) => page.evaluate(() => Reflect.set(window, "mark", "as it was"));
/**
 * Gives undefined once the page has been loaded again.
 */
const markOf = ({ page }: Korvane) => page.evaluate(() => Reflect.get(window, "mark"));

test("without a tray, closing explains and the window stays, until the user chooses to quit", async () => {
  const app = await launchKorvane({ state: { tray: false } });
  await untilVisible(app, true);

  // Answer 0 keeps the application running; 1, given further down, lets the same question end it.
  await app.test.answer("message", 0);
  await app.page.close();
  await expect.poll(() => dialogsShown(app)).toMatchObject([{ title: "Korvane can't run in the notification area" }]);
  await untilVisible(app, true);

  await app.test.answer("message", 1);
  await app.page.call("desktopAPI.windowControls.close");
  expect(await app.exited).toBe(0);
});

test("the window never leaves the application: web links go to the system's browser, the rest nowhere", async () => {
  const app = await launch();
  await untilVisible(app, true);
  await markPage(app);
  const address = await app.page.evaluate(() => location.href);

  // The endings tell how each one is opened below: by a link with target `_blank`, by one with
  // `_self`, and by window.open.
  const webLinks = ["https://shop.example/blank", "http://shop.example/self", "https://shop.example/open"];

  // Each is tried through location.assign, together with one web address. That address must not
  // arrive in the browser either: the list of opened ones expected below leaves it out.
  const refused = ["file:///etc/passwd", "about:blank", "./trayHover.html", "report.xlsx"];
  for (const href of [...refused, "https://shop.example/assigned"]) {
    await app.page.evaluate((to: string) => {
      location.assign(to);
      // Nothing tells of a navigation that doesn't happen; one that does happen rejects this wait.
      return new Promise((resolve) => setTimeout(resolve, 300));
    }, href);
  }
  // The defaults are for the type checker, to which an element of a `string[]` may be undefined.
  await app.page.evaluate(([blank = "", self = "", opened]: string[]) => {
    const click = (href: string, target: string) => {
      const link = document.body.appendChild(Object.assign(document.createElement("a"), { href, target }));
      link.click();
      link.remove();
    };
    window.open("file:///etc/passwd");
    window.open("about:blank");
    click("file:///etc/passwd", "_blank");
    click(blank, "_blank");
    click(self, "_self");
    window.open(opened);
  }, webLinks);

  // The refused addresses were tried first, so one that had slipped through would make this list
  // longer than three.
  await expect.poll(() => recorded(app, "opened")).toEqual(webLinks.map((url) => ({ url })));
  // The address alone wouldn't reveal a reload of the same page; the mark does.
  expect([await app.page.evaluate(() => location.href), await markOf(app)]).toEqual([address, "as it was"]);
  await untilVisible(app, true);
});

test("an announced message shows and opens its target, but not once the company has changed", async () => {
  const app = await launch();
  await app.signIn();
  const inbox = (member: string, ...args: unknown[]) =>
    app.page.call(`systemAPI.inboxNotifications.${member}`, ...args);
  const signals = () => app.page.heard("systemAPI.inboxNotifications.onOpenTargetAvailable");
  const message = { messageId: "m1", sessionId: "s1", title: "Stock", summary: "3 listings ran out", createdAt: 1 };
  await expect.poll(() => inbox("getContext")).toMatchObject({ companyId: "c1" });
  // Kept beyond the change of company, because the last announcement must be refused for carrying
  // exactly this context.
  const context = await inbox("getContext");
  // The result is dropped: the call is made ahead of the announcement, so that listening has begun
  // before the first signal.
  await signals();

  await inbox("announce", message, context);
  expect(await recorded(app, "notification")).toEqual([{ title: "Stock", body: "3 listings ran out" }]);
  // Hides the window, so the click on the notification has to bring it back as well as open the
  // target.
  await app.page.close();
  await untilVisible(app, false);
  await app.test.notification(0, "click");
  await untilVisible(app, true);
  await expect.poll(signals).toHaveLength(1);

  await app.page.call("authAPI.switchCompany", { companyId: "c2" });
  await expect.poll(() => inbox("getContext")).toMatchObject({ companyId: "c2" });
  // The same notification as before, still belonging to c1. It must neither leave a target for c2
  // nor add to the one signal counted at the end.
  await app.test.notification(0, "click");
  expect(await inbox("peekOpenTarget", await inbox("getContext"))).toBeNull();
  await expect(inbox("announce", message, context)).rejects.toThrow("Inbox notification context is stale");
  expect(await signals()).toHaveLength(1);
});

// `start` is a function so that nothing is launched while tests are being collected. `$filter`
// puts the expected value into each test's name.
test.each([
  // As all tests start it, without a graphics card.
  { filter: "none", start: () => launch() },
  // The browser takes this for one.
  {
    filter: "blur(2px)",
    start: () => launchKorvane({ env: { SHELL_BROWSER_FLAGS: "--use-angle=swiftshader --ignore-gpu-blocklist" } }),
  },
])(
  "a dialog blurs what is behind it, but not where the processor would have to: $filter",
  async ({ filter, start }) => {
    const { page } = await start();
    await clickOn(page, "Import backup data");
    const backdrop = "[data-slot=dialog-backdrop]";
    await page.waitFor(backdrop);
    // Runs in the page, where nothing from this file's scope exists, so the selector is passed in
    // as an argument.
    const filterOf = (selector: string) => getComputedStyle(document.querySelector(selector) as Element).backdropFilter;
    await expect.poll(() => page.evaluate(filterOf, backdrop)).toBe(filter);
  },
);

test("closing hides the window; the tray brings it back as it was, and the tray quits", async () => {
  const app = await launch();
  await untilVisible(app, true);
  await markPage(app);

  await app.page.close();
  await untilVisible(app, false);
  await app.test.clickTray("Open Korvane");
  await untilVisible(app, true);

  // The second way to close, through the application's own window controls, must hide the window
  // just as the first did.
  await app.page.call("desktopAPI.windowControls.close");
  await untilVisible(app, false);
  await app.test.clickTray("Open Korvane");
  await untilVisible(app, true);
  expect(await markOf(app)).toBe("as it was");
  expect(await dialogsShown(app)).toEqual([]);

  await app.test.clickTray("Quit Korvane");
  expect(await app.exited).toBe(0);
  // An exit code of 0 speaks for the main process only; this makes sure that no other process
  // outlives it.
  await expect.poll(app.processIds).toEqual([]);
  expect(reportedCodes(app)).toEqual([]);
});
