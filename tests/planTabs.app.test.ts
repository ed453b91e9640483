import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { ASSISTANT, MESSAGE_FIELD, sendFromComposer } from "./composerInWindow.ts";
import { clickOn } from "./onScreen.ts";
import { CARD, chooseInMenu, launchWithPanel, SHOWN_TAB, THREAD, textOf, untilReads } from "./panelInWindow.ts";
import { shareKorvane } from "./shareKorvane.ts";
import { pressControl } from "./threadInWindow.ts";

const PAGE = "[role=tabpanel]:not([hidden])";
const EDITOR = `${PAGE} [role=textbox]`;
const ALERT = `${PAGE} [role=alert]`;
const TABS = "[data-slot=tab-bar] [role=tab]";
const APPROVE = `${CARD} [data-slot=option]:enabled`;
const MESSAGE_AREA = `${ASSISTANT} [role=textbox]`;
const DETAILS = "\n**重要：**请看\n\n* [x] Photos\n* [ ] Texts\n\n|Week|Goal|\n|-|-|\n|1|200|\n";

const launch = shareKorvane({ signIn: true }, launchWithPanel);

test("a plan is edited in its tab, outlasts a failed save, and is carried out as edited", async () => {
  const { page } = await launch();
  await sendFromComposer(page, "plan");
  await page.waitFor(APPROVE);
  const { items } = await page.call("agentAPI.chat.getSessionList", {});
  const { detail } = await page.call("agentAPI.chat.getSnapshot", items[0].sessionId);
  const planPath: string = detail.planReview.document.filePath;
  const proposed = readFileSync(planPath, "utf8") + DETAILS;
  writeFileSync(planPath, proposed);
  async function addToStep(step: number, text: string) {
    await page.click(`${EDITOR} ol > li:nth-child(${step})`);
    await page.press("End");
    await page.type(text);
  }

  await page.click(`${THREAD} button[aria-label^="Open plan"]`);
  await untilReads(page, `${EDITOR} strong`, "重要：");
  expect(await accessibilityFaults(page, PAGE)).toEqual([]);

  // No file can take a folder's place.
  rmSync(planPath);
  mkdirSync(planPath);
  await addToStep(1, " Leave out flasks.");
  await page.click(`${PAGE} header`);
  await untilReads(page, ALERT, "Could not save the plan. Retry before continuing.");
  await page.click(APPROVE);
  await untilReads(page, CARD, "Could not submit the plan decision.");
  expect(await textOf(page, EDITOR)).toContain("last autumn. Leave out flasks.");
  rmSync(planPath, { recursive: true });
  await page.click(`${ALERT} button`);
  await expect.poll(() => textOf(page, ALERT)).toBeNull();
  expect(readFileSync(planPath, "utf8")).toBe(proposed.replace("last autumn.", "last autumn. Leave out flasks."));

  // Another page comes to the front without taking the focus, as at a link from outside.
  await addToStep(2, " Ask Ben.");
  await page.evaluate(() => document.querySelector<HTMLElement>("[data-nav-item=inbox]")?.click());
  await expect.poll(() => readFileSync(planPath, "utf8")).toContain("reorder. Ask Ben.");
  await page.click(`${THREAD} button[aria-label^="Open plan"]`);

  await addToStep(3, " Start on Monday.");
  await pressControl(page, "Retry", CARD);
  await untilReads(page, THREAD, "for one week. Start on Monday.");
  expect(await textOf(page, THREAD)).toContain("last autumn. Leave out flasks.");
  await untilReads(page, `${PAGE} header`, "Read-only");
  await untilReads(page, PAGE, "Start on Monday.");
  expect(await textOf(page, EDITOR)).toBeNull();
});

test("an archived session asks for no decision, and the feedback stands there when it is back", async () => {
  const { page } = await launch();
  await sendFromComposer(page, "plan hoses");
  await page.click(`${CARD} input`);
  await page.type("Cheaper flasks");
  await chooseInMenu(page, "Plan hoses", "Archive");
  await page.waitFor(MESSAGE_AREA);
  expect(await textOf(page, CARD)).toBeNull();
  await clickOn(page, "Archived");
  await chooseInMenu(page, "Plan hoses", "Unarchive");
  await page.waitFor(APPROVE);
  const feedback = (card: string) => document.querySelector<HTMLInputElement>(`${card} input`)?.value;
  expect(await page.evaluate(feedback, CARD)).toBe("Cheaper flasks");
});

test("an approval over forty listings is read in one tab, and its results name the three that failed", async () => {
  const { page } = await launch();
  const tabCount = () => page.evaluate((tabs: string) => document.querySelectorAll(tabs).length, TABS);
  await sendFromComposer(page, "approve listings");
  await pressControl(page, "View in tab", CARD);
  await untilReads(page, PAGE, "SKU-1040");
  expect(await textOf(page, `${PAGE} [aria-label="Steel flask, white"]`)).toMatch(/20\.90 → 18\.81.*Unit price/s);
  expect(await accessibilityFaults(page, PAGE)).toEqual([]);
  const withApproval = await tabCount();

  await pressControl(page, "Allow", CARD);
  await pressControl(page, "View details", THREAD);
  await untilReads(page, `${PAGE} summary`, "Partially completed · 37/40");
  const targetsThatFailed = (within: string) =>
    [...document.querySelectorAll(`${within} details section`)]
      .filter((target) => target.querySelector("[data-slot=badge]")?.textContent === "Failed")
      .map((target) => `${target.querySelector("h3")?.textContent}: ${target.querySelector("p")?.textContent}`);
  expect(await page.evaluate(targetsThatFailed, PAGE)).toEqual([
    "Steel flask, blue SKU-1004: The price is below the listing's minimum price.",
    "Lunch box, green SKU-1018: A running deal locks the price.",
    "Door mat, green SKU-1033: The listing is suppressed.",
  ]);
  expect(await accessibilityFaults(page, PAGE)).toEqual([]);

  // The decided approval leads to the tab that its card opened.
  await page.click(`${THREAD} button[aria-label^="Execution"][aria-expanded=false]`);
  await pressControl(page, "View in tab", THREAD);
  await untilReads(page, SHOWN_TAB, "Change the prices of 40 listings");
  expect(await tabCount()).toBe(withApproval + 1);
});

test("words that were just typed into a plan outlast a company switch and a quit, and stay in their company", async () => {
  const app = await launch();
  const { page } = app;
  async function typeIntoPlan(text: string): Promise<string> {
    await sendFromComposer(page, "plan");
    await page.click(`${THREAD} button[aria-label^="Open plan"]`);
    await page.click(`${EDITOR} ol > li:nth-child(1)`);
    await page.press("End");
    await page.type(text);
    const { items } = await page.call("agentAPI.chat.getSessionList", {});
    return items[0].sessionId;
  }
  const planIn = (company: string, sessionId: string) =>
    join(app.paths.korvaneHome, "accounts/a1/companies", company, "sessions", sessionId, "plan.md");

  const atAcme = await typeIntoPlan(" Ask Ben.");
  await page.call("authAPI.switchCompany", { companyId: "c2" });
  await page.waitFor(MESSAGE_FIELD);
  const atBeta = await typeIntoPlan(" Ask Eve.");
  await app.quit();
  expect(readFileSync(planIn("c1", atAcme), "utf8")).toContain("Ask Ben.");
  expect(readFileSync(planIn("c2", atBeta), "utf8")).toContain("Ask Eve.");
  expect(existsSync(planIn("c2", atAcme))).toBe(false);
});
