import { join } from "node:path";
import type { TestPage } from "@korvane/shell/testing";
import { expect, test } from "vitest";
import { ANN, expectEverybodyOn } from "./expectEverybodyOn.ts";
import { openCompanyList, openPage } from "./navigationInWindow.ts";
import { clickOn } from "./onScreen.ts";
import { shareKorvane } from "./shareKorvane.ts";

const FRAME = "[role=tabpanel] iframe";
const RAIL = "[data-slot=navigation-rail]";
const ORGANIZATION = "#create-organization-name";
const launch = shareKorvane({ signIn: true });

const mark = (page: TestPage, selector: string) =>
  page.evaluate((wanted: string) => {
    const element = document.querySelector(wanted);
    element?.addEventListener("load", () => element.removeAttribute("data-marked"));
    element?.setAttribute("data-marked", "");
  }, selector);
const isMarked = (page: TestPage, selector: string) =>
  page.evaluate((wanted: string) => document.querySelector(wanted)?.hasAttribute("data-marked"), selector);

test("a console page isn't loaded again by Home, a link, an export or a crash of the agent, and a dialog lasts, too", async () => {
  const app = await launch();
  const { page } = app;
  await clickOn(page, "Business");
  await page.click("[data-business-menu=orders]");
  await page.waitFor(`${FRAME}[data-loaded]`);
  await mark(page, FRAME);
  await clickOn(page, "AI");
  await openPage(page, "home");
  await app.test.emit("open-url", "korvane://settings");
  await page.waitFor("[role=tabpanel]:not([hidden])");
  expect(await isMarked(page, FRAME)).toBe(true);

  /** Everything else is mounted anew when the agent comes back. */
  const duringRestart = async (restart: () => unknown) => {
    await mark(page, RAIL);
    await restart();
    await expect.poll(() => isMarked(page, RAIL), { timeout: 60_000 }).toBe(false);
    await expectEverybodyOn(app, ANN);
    expect(await isMarked(page, FRAME)).toBe(true);
  };
  await duringRestart(async () => {
    await app.test.answer("save", join(app.home, "ann.quorell-backup.zip"));
    const { id: backupPathId } = await page.call("dataTransferAPI.pickExportPath");
    const rendererPreferences = { language: {}, workbenchLayout: {} };
    await page.call("dataTransferAPI.exportData", { backupPathId, includeDownloads: false, rendererPreferences });
  });

  await openCompanyList(page);
  await clickOn(page, "Create organization");
  await page.click(ORGANIZATION);
  await page.type("Gamma");
  await duringRestart(async () => process.kill((await page.call("agentAPI.getContextState")).pid, "SIGKILL"));
  expect(
    await page.evaluate((field: string) => document.querySelector<HTMLInputElement>(field)?.value, ORGANIZATION),
  ).toBe("Gamma");
}, 180_000);
