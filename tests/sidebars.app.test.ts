/*
 * Tests the navigation rail and what opens from it in a running window: the menus of business
 * apps, the account menu, the notifications and the feedback panel. Each test gets the window and
 * its services from `launch`, acts with real pointer moves and keys, and then compares what the
 * page shows with what the services recorded. Small functions such as `stopTimers` and `entered`
 * are handed to `page.evaluate` and run in the page, so they can use nothing from this module
 * except what is passed as an argument.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { TestPage } from "@korvane/shell/testing";
import { PNG } from "pngjs";
import { expect, test } from "vitest";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { patiently } from "./chatInWindow.ts";
import type { Korvane } from "./launchKorvane.ts";
import { chooseFromAccountMenu, switchCompany } from "./navigationInWindow.ts";
import { clickOn, screenText, untilGone, untilShown } from "./onScreen.ts";
import { SHOWN_TAB } from "./panelInWindow.ts";
import { shareKorvane } from "./shareKorvane.ts";

const RAIL = "[data-slot=navigation-rail]";
const SUBMENU = `${RAIL} [role=menu]`;
const ACCOUNT = "[data-slot=account-button]";
const BELL = "[data-slot=notification-button]";
const BADGE = `${BELL} [data-slot=count]`;
const LIST = "[data-slot=notification-list]";
const FEEDBACK = "[data-slot=feedback-panel]";

const launch = shareKorvane({ signIn: true, env: { KORVANE_CONTACT_QR_URL: "https://shop.example/code.png" } });

const menu = (code: string) => `[data-business-menu=${code}]`;
const textOf = (page: TestPage, selector: string) =>
  page.evaluate((wanted: string) => document.querySelector(wanted)?.textContent ?? null, selector);
/**
 * Waits for exactly this text, with no space between the texts of neighbouring elements. Null
 * waits until no element matches.
 */
const untilReads = (page: TestPage, selector: string, text: string | null) =>
  expect.poll(() => textOf(page, selector), patiently).toBe(text);

/** Twenty branches, "menu0" to "menu19", each with the pages "a" and "b". */
function manyMenus() {
  // Code, name and id are the same, so a text on the screen tells at once which entry it belongs
  // to.
  const leaf = (code: string) => ({ id: code, code, name: code, routingPath: `/erp/${code}`, children: [] });
  return Array.from({ length: 20 }, (_, index) => ({
    ...leaf(`menu${index}`),
    routingPath: null,
    children: ["a", "b"].map((letter) => leaf(`menu${index}${letter}`)),
  }));
}

/** The page's timers then stand still: on a busy machine, a pointer between two steps would seem to rest. */
function stopTimers(): void {
  // Timers that were set before still fire; only new ones are dropped. The real function is kept
  // in this closure, and `startTimers` is the way to get it back.
  const running = window.setTimeout;
  Object.assign(window, { setTimeout: () => 0, startTimers: () => Object.assign(window, { setTimeout: running }) });
}

test("the pointer goes diagonally from a branch into its panel, the keyboard gets there too, and the company is switched", async () => {
  const businessApps = [{ code: "erp", name: "Big ERP", resourceTree: manyMenus() }];
  const { page, services } = await launch();
  services.patchState({ companies: { c1: { businessApps } } });
  await page.reload();
  await page.resize(1400, 600);
  await page.click(`${RAIL} [role=tab]:last-of-type`);
  const from = await page.pointOf(menu("menu4"));
  await page.movePointer(from);
  // The branch's name and its two pages run together: "menu4", "menu4a", "menu4b".
  await untilReads(page, SUBMENU, "menu4menu4amenu4b");

  const to = await page.pointOf(`${SUBMENU} [role=menuitem]`);
  const crossed = new Set<unknown>();
  await page.evaluate(stopTimers);
  // Twelve equal steps on a straight line: step 3 is a quarter of the way, and step 12 lies on the
  // panel's first page. After each, the branch under the pointer is noted, or null where there is
  // none.
  for (let step = 1; step <= 12; step++) {
    await page.movePointer({ x: from.x + ((to.x - from.x) * step) / 12, y: from.y + ((to.y - from.y) * step) / 12 });
    crossed.add(await textOf(page, "[data-business-menu]:hover"));
  }
  // `startTimers` returns the window itself, which `void` keeps from becoming the result of the
  // evaluation.
  await page.evaluate(() => void Object(window).startTimers());
  // Without this the next check would prove little: the pointer must really have passed over other
  // branches while the panel of menu4 stayed open.
  expect([...crossed]).toEqual(expect.arrayContaining(["menu3", "menu2"]));
  expect(await textOf(page, SUBMENU)).toBe("menu4menu4amenu4b");
  expect(await accessibilityFaults(page, RAIL)).toEqual([]);
  await clickOn(page, "menu4a");
  await untilReads(page, SHOWN_TAB, "menu4a");
  await untilReads(page, SUBMENU, null);

  await page.evaluate(() => document.querySelector<HTMLElement>("[data-slot=business-app-select]")?.focus());
  // Escape must close the panel and give the focus back to its branch, which the next line waits
  // for. The keys after that start from there.
  for (const key of ["Tab", "Tab", "Escape"]) await page.press(key);
  await page.waitFor(`${menu("menu0")}[aria-expanded=false]:focus`);
  // Starts at menu0 and ends with the second page of the next branch, "menu1b". The focus then
  // belongs to menu1, whose panel has closed.
  for (const key of ["Tab", "Tab", "ArrowDown", "Enter"]) await page.press(key);
  await untilReads(page, SHOWN_TAB, "menu1b");
  await page.waitFor(`${menu("menu1")}[aria-expanded=false]:focus`);

  // The pixels between the element's lower edge and that of the window. If the element is missing
  // this is NaN, which isn't greater than 0, so the check fails then too.
  const roomBelow = (wanted: string) =>
    innerHeight - Number(document.querySelector(wanted)?.getBoundingClientRect().bottom);
  expect(await page.evaluate(roomBelow, ACCOUNT)).toBeGreaterThan(0);
  await page.click("[aria-label='Collapse navigation']");
  await page.waitFor("[data-rail-mode=business]");
  expect(await page.evaluate(roomBelow, ACCOUNT)).toBeGreaterThan(0);
  await page.click(ACCOUNT);
  await untilShown(page, "Enterprise management");
  expect(await accessibilityFaults(page)).toEqual([]);
  await page.press("Escape");
  await untilGone(page, "Enterprise management");

  await untilReads(page, BADGE, "24");
  await switchCompany(page, "Beta Trading");
  // Read once and not polled: when the switch is done, the count of the company before must
  // already be gone.
  expect(await textOf(page, BADGE)).toBeNull();
  await page.click(ACCOUNT);
  await untilShown(page, "Check for Updates");
  // Means something only because the line before has waited for another entry of the same menu. In
  // a menu that isn't open yet, the text would be missing anyway.
  expect(await screenText(page)).not.toContain("Enterprise management");
});

test("a notification raises the badge at the next poll, its link opens the console signed in, and marking moves nothing", async () => {
  const { page, services, test: system } = await launch();
  await untilReads(page, BADGE, "24");
  services.notify({ title: "Renew the shop", summary: "It expires today.", actionUrl: "/app/renew?shop=7" });
  await untilReads(page, BADGE, "25");

  await page.click(BELL);
  await untilReads(page, `${LIST} li button`, "Renew the shop");
  expect(await accessibilityFaults(page)).toEqual([]);
  // Fails one call only, so the first click shows the error and the second gets through.
  services.addFault({ path: "/identity/v1/auth/sessions", status: 503, times: 1 });
  await page.click(`${LIST} li`);
  await untilShown(page, "Unable to open the browser");
  await page.click(`${LIST} li`);
  // Exactly one session: the click that failed has left none behind.
  await expect.poll(() => Object.values(services.state().consoleSessions)).toEqual([{ account: "a1", company: "c1" }]);
  const opened = (await system.recorded()).findLast(({ kind }) => kind === "opened");
  expect(opened?.data.url).toContain(`${services.consoleUrl}/desktop/handoff?sessionId=`);
  expect(services.calls({ path: "/identity/v1/auth/sessions" }).at(-1)?.body).toMatchObject({
    targetPath: "/app/renew?shop=7",
  });

  // At the very end of the list, where a shorter one would slide down.
  const scrollToEnd = (wanted: string) => {
    // Far more than the list is high, so the browser stops at its end. The number of rows goes
    // back to the poll, which scrolls again until all 25 are there.
    document.querySelector(wanted)?.scrollTo(0, 1e6);
    return document.querySelectorAll(`${wanted} li`).length;
  };
  await expect.poll(() => page.evaluate(scrollToEnd, LIST)).toBe(25);
  await page.evaluate(scrollToEnd, LIST);
  // The row just above the one that gets marked. If the list became shorter or moved, this row
  // would no longer be at the same point.
  const rowAbove = `${LIST} li:nth-child(23)`;
  const before = await page.pointOf(rowAbove);
  await page.click(`${LIST} li:nth-child(24) [data-slot=mark-read]`);
  await untilReads(page, BADGE, "24");
  expect(await page.pointOf(rowAbove)).toEqual(before);

  await clickOn(page, "Mark all as read");
  await untilShown(page, "No new notifications");
  // The window's empty list isn't enough: the service must have been told as well.
  await expect.poll(() => services.state().notificationFeeds.c1?.messages.every(({ isRead }) => isRead)).toBe(true);
}, 120_000);

async function writeFeedback({ page, home }: Korvane, name: string): Promise<void> {
  await chooseFromAccountMenu(page, "feedback");
  // `type` names no field, so the text goes where the focus is.
  await page.waitFor(`${FEEDBACK} input:focus`);
  await page.type(name);
  await clickOn(page, "Dissatisfied");
  await page.click(`${FEEDBACK} textarea`);
  await page.type("The agent stops 每次 I ask it.");
  // A real image of 8 by 8 pixels goes through the clipboard and is pasted while the text area has
  // the focus. Its width of 8 is what `entered` finds later.
  const picture = join(home, "picture.png");
  writeFileSync(picture, PNG.sync.write(new PNG({ width: 8, height: 8 })));
  await page.call("filePreviewAPI.copyImage", picture);
  await page.press("Control+v");
  await untilShown(page, "Screenshot 1/3");
}

/**
 * What the panel holds: the texts of its fields in page order, the pressed mood, and the true
 * width of the picture. That width is 0 for an image that didn't load and undefined without one.
 */
function entered(panel: string) {
  const fields = document.querySelectorAll<HTMLInputElement>(`${panel} :is(input[type=text], textarea)`);
  const mood = document.querySelector(`${panel} [aria-pressed=true]`)?.textContent;
  return [
    ...[...fields].map(({ value }) => value),
    mood,
    document.querySelector<HTMLImageElement>(`${panel} img`)?.naturalWidth,
  ];
}

test("feedback with a pasted screenshot outlives a menu and an agent restart, arrives, and is kept when it can't", async () => {
  const app = await launch();
  const { page, services } = app;
  await writeFeedback(app, "It stops");
  expect(await accessibilityFaults(page, FEEDBACK)).toEqual([]);

  // Only what nothing covers can be pointed at.
  await page.click(ACCOUNT);
  await page.pointOf("[data-account-item=help]");
  await page.press("Escape");
  await untilGone(page, "Check for Updates");
  await chooseFromAccountMenu(page, "contact-us");
  await untilShown(page, "Get one-to-one service");
  await page.press("Escape");
  await untilGone(page, "Get one-to-one service");

  // The attribute is put on by hand, so a rail that is drawn anew doesn't have it. Waiting for a
  // rail without it shows that the restart has really replaced the page's content, and that the
  // panel has outlived this.
  await page.evaluate((rail: string) => document.querySelector(rail)?.toggleAttribute("data-old"), RAIL);
  process.kill((await page.call("agentAPI.getContextState")).pid, "SIGKILL");
  await page.waitFor(`${RAIL}:not([data-old])`);

  await clickOn(page, "Submit Feedback");
  await untilReads(page, FEEDBACK, null);
  // The array must match in length too, so the feedback has arrived once and not twice.
  expect(services.calls({ service: "feedback" })).toMatchObject([
    {
      status: 204,
      account: "a1",
      body: {
        name: "It stops",
        description: "The agent stops 每次 I ask it.",
        user_sentiment: "不满意",
        feedback_user: "Ann Lee",
        company_name: "Acme",
        feedback_platform: "Korvane客户端",
        attachments: [{ name: "image.png", type: "image/png", bytes: expect.any(Number) }],
      },
    },
  ]);

  // One character more than the field takes: of 201 typed, 200 are expected below.
  await writeFeedback(app, "x".repeat(201));
  // From here on nothing can be delivered, so the panel has to stay open with everything that was
  // entered.
  await services.close();
  await clickOn(page, "Submit Feedback");
  await untilShown(page, "Submit failed");
  expect(await page.evaluate(entered, FEEDBACK)).toEqual([
    "x".repeat(200),
    "The agent stops 每次 I ask it.",
    "Dissatisfied",
    8,
  ]);
}, 120_000);
