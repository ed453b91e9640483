/*
 * Walks through the app store in the running application: the list of applications, the detail
 * pages of some of them, and what pages show while the services are away. Faults added to the
 * local services bring about errors and slow answers, and a step that needs a good answer lifts
 * them first. The tests get their application from one shared launcher, so a test that changes the
 * language puts it back. Texts are matched in the language the window shows at that step, and some
 * pages show Chinese in the English window too.
 */
import type { TestPage } from "@korvane/shell/testing";
import { expect, test } from "vitest";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { MESSAGE_FIELD } from "./composerInWindow.ts";
import { hiddenStops } from "./hiddenStops.ts";
import { FORM, formField, openTemplate } from "./homeInWindow.ts";
import { logOut, openCompanyList, openPage, SHOWN_PAGE } from "./navigationInWindow.ts";
import { clickOn, untilShown } from "./onScreen.ts";
import { launchWithPanel, SHOWN_TAB, sendInNewSession, THREAD, textOf, untilReads } from "./panelInWindow.ts";
import { shareKorvane } from "./shareKorvane.ts";
import { pressControl } from "./threadInWindow.ts";

const launch = shareKorvane({ signIn: true }, launchWithPanel);

const STORE = "[data-slot=app-store]";
const DIALOG = "[data-slot=dialog-popup]";
const BOARD = "article[data-template=vendor-sales]";
const SEARCH = `${STORE} input`;

const detail = (appCode: string) => `[data-application=${appCode}]`;

/**
 * Returns the selector of the opened detail page, so that callers look for texts and buttons
 * inside it and not in a tab behind it.
 */
async function openApplication(page: TestPage, appCode: string): Promise<string> {
  await openPage(page, "appstore");
  await page.click(`[data-app=${appCode}] button`);
  await page.waitFor(detail(appCode));
  return detail(appCode);
}

test("applications come once the gateway is back, are found by category and name, and Lark is connected", async () => {
  const app = await launch();
  const { page, services, signIn } = app;
  const outage = { path: "*/app/list", status: 503 };
  services.addFault(outage);
  // The window asks for the list again when it loads, and this time meets the outage.
  await page.reload();
  await openPage(page, "appstore");
  await untilReads(page, STORE, "Unable to load applications");
  // Lark's card doesn't depend on the list and has to be there although the list failed.
  await page.waitFor(`${STORE} [aria-label="Connect Lark"]`);
  services.clearFaults();
  // The second of delay leaves time to bring another tab to the front before the answer comes.
  services.addFault({ path: outage.path, delayMs: 1000 });
  await clickOn(page, "Retry");
  // They arrive while another tab is in front.
  await openPage(page, "skills");
  await expect.poll(() => page.evaluate(() => document.querySelector("[data-app=TIKTOK]") !== null)).toBe(true);
  await openPage(page, "appstore");
  // The first category must be marked as current although the cards were laid out while the page
  // was hidden.
  await untilReads(page, `${STORE} nav [aria-current]`, "My apps");
  expect(await accessibilityFaults(page, STORE)).toEqual([]);

  await clickOn(page, "Productivity tools");
  // The page's own scrolling: asking for the card's place would bring it into view.
  const notionTop = () => page.evaluate(() => document.querySelector("[data-app=NOTION]")?.getBoundingClientRect().top);
  // While the card is missing the value is undefined, which fails the comparison, and the poll
  // tries again.
  await expect.poll(notionTop).toBeLessThan(750);
  await untilReads(page, `${STORE} nav [aria-current]`, "Productivity tools");
  await page.click(SEARCH);
  // This stays in the search field through everything up to the Backspace below: the change of
  // tab, the new language and the reload.
  await page.type("tik");
  await page.click(`${STORE} [aria-label="Connect Lark"]`);
  await openPage(page, "appstore");
  await untilReads(page, `${STORE} [data-plugin=lark]`, "Awaiting Lark authorization");

  await app.test.set({ locale: "zh-CN" });
  await page.reload();
  // Only the TikTok card matches "tik", so the missing Vendor Central shows that the search was
  // kept and applied again after the reload.
  await untilReads(page, STORE, "TikTok Shop");
  expect(await textOf(page, STORE)).not.toContain("Vendor Central");
  await clickOn(page, "管理应用");
  // Looks at the latest visit only. Before there is one the result is undefined, and the poll goes
  // on.
  const lastVisit = () => JSON.stringify(services.calls({ service: "visit" }).at(-1)?.body);
  await expect.poll(lastVisit).toContain("/desktop/handoff");
  // Without a session the browser can't be opened signed in, and the window has to say so.
  services.addFault({ path: "*/auth/sessions", status: 500 });
  await clickOn(page, "管理应用");
  await untilShown(page, "无法打开浏览器");
  await page.click(SEARCH);
  await page.press("Control+a");
  await page.press("Backspace");
  await untilReads(page, STORE, "Vendor Central");

  await logOut(page);
  await signIn({ account: "a2" });
  await openPage(page, "appstore");
  // Waits for a card first: on a page that is still empty the next check would pass without
  // proving anything.
  await page.waitFor(`${STORE} [data-app=TIKTOK]`);
  expect(await textOf(page, STORE)).not.toContain("管理应用");
  // The tests below find most of their buttons by English texts.
  await app.test.set({ locale: "en-US" });
}, 120_000);

test("an application's new skills are fetched, and then work; its accounts and datasets are looked through", async () => {
  const { page, services, signIn } = await launch();
  const skills = services.state().applications.c1?.AMAZON_VC?.skills ?? [];
  // Changed hashes make the service's skills differ from those already synced, so that opening the
  // application has something to fetch.
  services.patchState({
    applications: { c1: { AMAZON_VC: { skills: skills.map((skill) => ({ ...skill, sha256: `${skill.sha256}-2` })) } } },
  });
  const vendor = await openApplication(page, "AMAZON_VC");
  const path = "*/app/AMAZON_VC";
  services.addFault({ path, status: 500 });
  await clickOn(page, "Skills");
  await untilReads(page, vendor, "Skills update failed");
  services.clearFaults();
  // The first fault made the fetch fail. This one only slows it down, so that "Skills updating"
  // can be seen before it is over.
  services.addFault({ path, delayMs: 1500 });
  await clickOn(page, "Retry");
  await untilReads(page, vendor, "Skills updating");
  const useInChat = `${vendor} button[aria-label="Use Purchase order review in chat"]`;
  await page.waitFor(useInChat);
  // Proves that the fetched skill can be loaded by the agent, not just listed on the page.
  await sendInNewSession(page, "skill vc-order-review");
  await untilReads(page, THREAD, "I've loaded /vc-order-review");
  await page.click(useInChat);
  await untilReads(page, MESSAGE_FIELD, "/vc-order-review");
  expect(await accessibilityFaults(page, vendor)).toEqual([]);

  await clickOn(page, "BI reports");
  await page.movePointer(BOARD);
  await pressControl(page, "Install", BOARD);
  // Enter must reach the text field, so the focus is awaited before the key is pressed.
  await page.waitFor(`${DIALOG} textarea:focus`);
  // The press mustn't go on to the button that gets the focus back: that would ask for a second board.
  await page.press("Enter");
  await untilReads(page, SHOWN_TAB, "Vendor sales");
  // A dialog still open here would mean that the same press had asked for another board.
  expect(await page.evaluate((dialog: string) => document.querySelector(dialog) === null, DIALOG)).toBe(true);

  const ads = await openApplication(page, "AMAZON_ADS");
  await untilReads(page, ads, "expired");
  await page.waitFor(`${ads} td svg`);
  expect(await accessibilityFaults(page, ads)).toEqual([]);
  expect(await hiddenStops(page, ads, 40)).toEqual([]);
  // Each step turns one page, so account 11 has to be on the second page and 23 on the third.
  for (const account of ["Acme Ads 11", "Acme Ads 23"]) {
    await page.click(`${ads} button[aria-label="Go to next page"]`);
    await untilReads(page, ads, account);
  }
  await clickOn(page, "Data & metrics");
  await untilReads(page, ads, "按日增量条数");
  await page.click(`${ads} input[aria-label="搜索数据集"]`);
  await page.type("周报表");
  await untilReads(page, ads, "共 5 条");
  await clickOn(page, "总条数");
  await untilReads(page, `${ads} [data-testid^=data-assets-dataset]`, "25 次");
  // The number on the button and the total of the list it opens have to agree: 25 in both.
  await clickOn(page, "25 次");
  await untilReads(page, ads, "共 25 条");
  expect(await textOf(page, ads)).toContain("处理中");
  expect(await accessibilityFaults(page, ads)).toEqual([]);

  await logOut(page);
  await signIn({ account: "a2" });
  const products = await openApplication(page, "PRODUCT_MANAGEMENT");
  // The comparison minds capitals, so "Contact to activate" doesn't count as "Activate".
  expect(await textOf(page, products)).not.toContain("Activate");
  await clickOn(page, "Contact to activate");
  await untilReads(page, "[role=dialog]", "ann@example.com");
}, 120_000);

const OUTAGE = { path: "*", drop: "before" } as const;

/**
 * Works on the page in front only: waits for its alert, presses the button in it and waits for the
 * content. The caller has to end the outage first, or the alert comes back.
 */
async function retry(page: TestPage, failure: string, answer: string): Promise<void> {
  await untilReads(page, `${SHOWN_PAGE} [role=alert]`, failure);
  await page.click(`${SHOWN_PAGE} [role=alert] button`);
  await untilReads(page, SHOWN_PAGE, answer);
}

test("what is opened while the services are away says so, keeps what was typed, and fills after Retry", async () => {
  const { page, services } = await launch();
  // The window asks for the applications by itself, at once after the sign-in.
  services.addFault({ ...OUTAGE, path: "*/app/list" });
  await page.reload();
  // So far only the list of applications is down. The window has to be up before everything else
  // goes down too.
  await page.waitFor(MESSAGE_FIELD);
  services.addFault(OUTAGE);
  await openPage(page, "appstore");
  await page.click(`${SHOWN_PAGE} input`);
  // Typed while there is nothing to search. After the Retry further down, Vendor Central must be
  // missing, which shows that the text was kept and is applied to the late answer.
  await page.type("tik");
  await openPage(page, "settings");
  await openPage(page, "browser");
  await openCompanyList(page);
  await untilShown(page, "Unable to load organizations");
  services.clearFaults();
  // The failed list offers one item, its retry, and the companies appear in the same open menu.
  await page.click("[data-slot=dropdown-menu-sub-content] [role=menuitem]");
  await untilShown(page, "Beta Trading");
  await page.press("Escape");
  await page.press("Escape");

  // The browser was opened last and is still in front. The others are brought forward one by one,
  // each still with the failure from the outage.
  await retry(page, "Failed to load account environments", "Acme US");
  await openPage(page, "settings");
  await retry(page, "Failed to load", "Display Name");
  await openPage(page, "appstore");
  await retry(page, "Unable to load applications", "TikTok Shop");
  expect(await textOf(page, SHOWN_PAGE)).not.toContain("Vendor Central");

  await openPage(page, "home");
  // The returned function ends this outage alone.
  const endSecondOutage = services.addFault(OUTAGE);
  await openTemplate(page, "广告投放", "出价与预算优化");
  await untilReads(page, formField("广告账号"), "广告账号加载失败");
  endSecondOutage();
  await clickOn(page, "重试");
  // The field stays disabled until its accounts have come, so the selector waits for the retry to
  // succeed.
  await page.click(`${formField("广告账号")} [role=combobox]:not([aria-disabled=true])`);
  await untilShown(page, "Acme Ads 10");
  // Closes only the list of accounts. The form has to survive the key, which the next line checks.
  await page.press("Escape");
  await page.waitFor(FORM);
  await clickOn(page, "取消");

  const endThirdOutage = services.addFault(OUTAGE);
  await clickOn(page, "Business");
  await page.click("[data-business-menu=orders]");
  await untilReads(page, `${SHOWN_PAGE} [role=alert]`, "Please check your network settings");
  endThirdOutage();
  await page.click(`${SHOWN_PAGE} [role=alert] button`);
  // The frame alone isn't enough: the mark on it says that its content has loaded.
  await page.waitFor(`${SHOWN_PAGE} iframe[data-loaded]`);
});
