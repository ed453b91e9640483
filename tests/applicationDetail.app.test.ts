/*
 * Walks through the detail pages of three applications with a launch of its own: skills that
 * changed on the service, long tables of accounts and datasets, and an application the second
 * account can't activate itself. The faults follow one another on the same path, first an error
 * and then a delay, so that each state of the update can be seen. The second account signs in
 * last, since the steps before it need the first one's data.
 */
import type { TestPage } from "@korvane/shell/testing";
import { expect, test } from "vitest";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { MESSAGE_FIELD } from "./composerInWindow.ts";
import { hiddenStops } from "./hiddenStops.ts";
import { logOut, openPage } from "./navigationInWindow.ts";
import { clickOn } from "./onScreen.ts";
import { launchWithPanel, sendInNewSession, THREAD, textOf, untilReads } from "./panelInWindow.ts";

const detail = (appCode: string) => `[data-application=${appCode}]`;

/**
 * Goes through the store each time, as a user would, and returns the page's selector for the steps
 * that follow.
 */
async function openApplication(page: TestPage, appCode: string): Promise<string> {
  await openPage(page, "appstore");
  await page.click(`[data-app=${appCode}] button`);
  await page.waitFor(detail(appCode));
  return detail(appCode);
}

test("an application's new skills are fetched, and then work; its accounts and datasets are looked through", async () => {
  const { page, services, signIn } = await launchWithPanel();
  const skills = services.state().applications.c1?.AMAZON_VC?.skills ?? [];
  // The "-2" behind each hash makes the skills count as new, while everything else about them
  // stays as it was.
  services.patchState({
    applications: { c1: { AMAZON_VC: { skills: skills.map((skill) => ({ ...skill, sha256: `${skill.sha256}-2` })) } } },
  });
  const vendor = await openApplication(page, "AMAZON_VC");
  const path = "*/app/AMAZON_VC";
  services.addFault({ path, status: 500 });
  await clickOn(page, "Skills");
  await untilReads(page, vendor, "Skills update failed");
  services.clearFaults();
  // Slow instead of broken: without the 1.5 seconds, "Skills updating" could be gone before
  // anybody looks.
  services.addFault({ path, delayMs: 1500 });
  await clickOn(page, "Retry");
  await untilReads(page, vendor, "Skills updating");
  const useInChat = `${vendor} button[aria-label="Use Purchase order review in chat"]`;
  await page.waitFor(useInChat);
  await sendInNewSession(page, "skill vc-order-review");
  await untilReads(page, THREAD, "I've loaded /vc-order-review");
  // The button puts the skill into the message field and sends nothing, so the text can be read
  // there.
  await page.click(useInChat);
  await untilReads(page, MESSAGE_FIELD, "/vc-order-review");
  expect(await accessibilityFaults(page, vendor)).toEqual([]);

  const ads = await openApplication(page, "AMAZON_ADS");
  await untilReads(page, ads, "expired");
  await page.waitFor(`${ads} td svg`);
  expect(await accessibilityFaults(page, ads)).toEqual([]);
  expect(await hiddenStops(page, ads, 40)).toEqual([]);
  // One click for each account: 11 is expected after the first, 23 after the second.
  for (const account of ["Acme Ads 11", "Acme Ads 23"]) {
    await page.click(`${ads} button[aria-label="Go to next page"]`);
    await untilReads(page, ads, account);
  }
  await clickOn(page, "Data & metrics");
  await untilReads(page, ads, "按日增量条数");
  await page.click(`${ads} input[aria-label="搜索数据集"]`);
  // Narrows the datasets to the five that the count below reports.
  await page.type("周报表");
  await untilReads(page, ads, "共 5 条");
  await clickOn(page, "总条数");
  await untilReads(page, `${ads} [data-testid^=data-assets-dataset]`, "25 次");
  // Opens the records behind the number, and the list has to count 25 as well.
  await clickOn(page, "25 次");
  await untilReads(page, ads, "共 25 条");
  expect(await textOf(page, ads)).toContain("处理中");
  expect(await accessibilityFaults(page, ads)).toEqual([]);

  await logOut(page);
  await signIn({ account: "a2" });
  const products = await openApplication(page, "PRODUCT_MANAGEMENT");
  // Case matters here: the button pressed next contains "activate" in small letters and is
  // allowed.
  expect(await textOf(page, products)).not.toContain("Activate");
  await clickOn(page, "Contact to activate");
  await untilReads(page, "[role=dialog]", "ann@example.com");
}, 120_000);
