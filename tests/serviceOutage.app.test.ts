/*
 * Takes the services away three times and checks that pages, the company list, a form and an
 * embedded page report it and fill after a retry. Each outage is an added fault whose returned
 * function ends it, and it has to end before anything is retried. Pages opened during the first
 * outage are left as they failed and visited again one by one.
 */
import type { TestPage } from "@korvane/shell/testing";
import { expect, test } from "vitest";
import { FORM, formField, openTemplate } from "./homeInWindow.ts";
import { openCompanyList, openPage } from "./navigationInWindow.ts";
import { clickOn, untilShown } from "./onScreen.ts";
import { launchWithPanel, textOf, untilReads } from "./panelInWindow.ts";

/**
 * Pages left behind stay in the document as hidden panels, so a selector without this condition
 * could find the alert of another page.
 */
const PAGE = "[role=tabpanel]:not([hidden])";
const OUTAGE = { path: "*", drop: "before" } as const;

/**
 * Expects the failure first, so that a page which loaded by itself doesn't pass, then presses the
 * button inside the alert.
 */
async function retry(page: TestPage, failure: string, answer: string): Promise<void> {
  await untilReads(page, `${PAGE} [role=alert]`, failure);
  await page.click(`${PAGE} [role=alert] button`);
  await untilReads(page, PAGE, answer);
}

test("what is opened while the services are away says so, keeps what was typed, and fills after Retry", async () => {
  const { page, services } = await launchWithPanel();
  const endOutage = services.addFault(OUTAGE);
  await openPage(page, "appstore");
  // Typed into a page that has failed to load. The text has to be there still when the page is
  // filled further down.
  await page.click(`${PAGE} input`);
  await page.type("tik");
  await openPage(page, "settings");
  await openPage(page, "browser");
  await openCompanyList(page);
  await untilShown(page, "Unable to load organizations");
  endOutage();
  // With the list failed, its first entry is the one that loads it again.
  await page.click("[data-slot=dropdown-menu-sub-content] [role=menuitem]");
  await untilShown(page, "Beta Trading");
  await page.press("Escape");
  await page.press("Escape");

  // The browser page was opened last and is still in front, so it is retried before the others.
  await retry(page, "Failed to load account environments", "Acme US");
  await openPage(page, "settings");
  await retry(page, "Failed to load", "Display Name");
  await openPage(page, "appstore");
  await retry(page, "Unable to load applications", "TikTok Shop");
  // The earlier "tik" still filters the list: TikTok Shop matches, Vendor Central doesn't.
  expect(await textOf(page, PAGE)).not.toContain("Vendor Central");

  await openPage(page, "home");
  // Begins only after the home page is open, so what fails is the form's list of accounts.
  const endSecondOutage = services.addFault(OUTAGE);
  await openTemplate(page, "广告投放", "出价与预算优化");
  await untilReads(page, formField("广告账号"), "广告账号加载失败");
  endSecondOutage();
  await clickOn(page, "重试");
  await page.click(`${formField("广告账号")} [role=combobox]:not([aria-disabled=true])`);
  await untilShown(page, "Acme Ads 10");
  await page.press("Escape");
  // Escape has closed the list of accounts and left the form open.
  await page.waitFor(FORM);
  await clickOn(page, "取消");

  const endThirdOutage = services.addFault(OUTAGE);
  await clickOn(page, "Business");
  await page.click("[data-business-menu=orders]");
  await untilReads(page, `${PAGE} [role=alert]`, "Please check your network settings");
  endThirdOutage();
  await page.click(`${PAGE} [role=alert] button`);
  await page.waitFor(`${PAGE} iframe[data-loaded]`);
});
