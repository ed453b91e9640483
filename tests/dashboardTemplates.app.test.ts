/*
 * Walks through the life of dashboard templates in one long test: looking at them, installing
 * several at once, sharing a board by link and finding them again on an app's page. The steps
 * build on each other, as the link copied from one board is pasted later from the clipboard. What
 * the window says is checked against the board tree and the calls that the services received.
 * Faults in the services slow the uploads down, so that the person can leave in the middle of
 * them.
 */
import type { BoardTreeNode } from "@korvane/protocol";
import type { TestPage } from "@korvane/shell/testing";
import { expect, test } from "vitest";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { openPage } from "./navigationInWindow.ts";
import { clickOn, untilGone, untilShown } from "./onScreen.ts";
import { launchWithPanel, SHOWN_TAB, untilReads } from "./panelInWindow.ts";

/**
 * Tabs that aren't shown stay in the document, so a selector without this could find something in
 * a hidden one.
 */
const SHOWN_PAGE = "section[role=tabpanel]:not([hidden])";
const DIALOG = "[data-slot=dialog-popup]";
const card = (code: string) => `[data-slot=analysis-page] [data-template=${code}]`;
/**
 * Template codes with the names shown for them. The order counts: the cards are chosen in it, and
 * the installed boards are expected in it.
 */
const CHOSEN = {
  "vendor-sales": "Vendor sales",
  "ads-campaigns": "Campaign performance",
  "weekly-review": "Weekly review",
  "ads-search-terms": "Search terms",
  "returns-analysis": "Returns analysis",
};

/**
 * Opens a template, waits until its content has loaded and closes it again. The wait at the end
 * keeps the closing dialog from covering the next card.
 */
async function preview(page: TestPage, code: string): Promise<void> {
  await page.movePointer(card(code));
  await page.click(`${card(code)} button:not([role])`);
  await page.waitFor(`${DIALOG} iframe[data-loaded]`);
  await clickOn(page, "Cancel");
  await untilGone(page, "Cancel");
}

/** How far below the search field a card lies. */
const depthOf = (page: TestPage, code: string) =>
  page.evaluate((selector: string) => {
    const topOf = (found: string) => (document.querySelector(found) as Element).getBoundingClientRect().top;
    // Both tops are relative to the window, so scrolling that moves both cancels out: 900 less 200
    // and 600 less -100 are both 700.
    return topOf(selector) - topOf("[data-slot=analysis-page] input");
  }, card(code));

async function chooseGroup(page: TestPage, template: string, group: string): Promise<void> {
  // The label goes on behind the colon, so only its beginning is compared.
  await page.click(`${DIALOG} button[aria-label^="${template}: "]`);
  await clickOn(page, group);
}

/**
 * Looks for the group at the top level of the tree and gives its direct children in order. An
 * unknown group gives an empty list, so the caller's comparison fails and not this lookup.
 */
async function namesUnder(page: TestPage, group: string): Promise<string[]> {
  const { nodes }: { nodes: BoardTreeNode[] } = (await page.call("dashboardTreeAPI.getSnapshot")).tree;
  return nodes.find(({ name }) => name === group)?.children.map(({ name }) => name) ?? [];
}

test("templates are looked at, sent to two groups and installed while the person is elsewhere", async () => {
  const { page, services } = await launchWithPanel({ env: { KORVANE_AGENT_SEED: "demo" } });
  await openPage(page, "analysis");
  await clickOn(page, "Template center");
  await preview(page, "vendor-sales");
  await preview(page, "weekly-review");
  const previews = services.calls({ service: "console", path: "/bi/templates/*" });
  // Exact, so each preview was fetched once and in the order of the clicks.
  expect(previews.map(({ path }) => path)).toEqual(["/bi/templates/vendor-sales.md", "/bi/templates/weekly-review.md"]);

  // Measured before anything is chosen. Whatever choosing adds to the page must not push the cards
  // away from under the pointer.
  const depth = await depthOf(page, "returns-analysis");
  for (const code of Object.keys(CHOSEN)) {
    await page.movePointer(card(code));
    await page.click(`${card(code)} [role=checkbox]`);
  }
  // The second card is still where it was when the first was chosen.
  expect(await depthOf(page, "returns-analysis")).toBe(depth);
  expect(await accessibilityFaults(page, "[data-slot=analysis-page]")).toEqual([]);
  await clickOn(page, "Batch install");
  // Takes the option that isn't chosen yet; the groups are then set template by template.
  await page.click(`${DIALOG} [role=radio]:not([aria-checked=true])`);
  for (const name of Object.values(CHOSEN))
    await chooseGroup(page, name, name === "Vendor sales" ? "Stores" : "Advertising");
  expect(await accessibilityFaults(page, DIALOG)).toEqual([]);
  // Each upload takes two seconds until the person has gone.
  services.addFault({ path: "/boards/*", delayMs: 2_000 });
  await clickOn(page, "Start install");
  await untilShown(page, "Installation started");
  await page.press("Escape");
  await openPage(page, "home");
  await page.waitFor("[data-slot=home]");
  // Lifted only after the page has changed, so the installation was still under way at that moment
  // and the rest needn't be slow.
  services.clearFaults();
  await untilShown(page, "Installed 4, 1 failed");
  await untilShown(page, "Failed: Returns analysis");
  // Of the five, one went to Stores, three are here, and the failed Returns analysis must have
  // left nothing. Stores may hold other boards as well, so there only the name is looked for.
  expect(await namesUnder(page, "Advertising")).toEqual(["Campaign performance", "Weekly review", "Search terms"]);
  expect(await namesUnder(page, "Stores")).toContain("Vendor sales");

  await openPage(page, "analysis");
  await clickOn(page, "Company overview");
  await page.waitFor("[data-slot=board-page] iframe[data-loaded]");
  await page.click(`${SHOWN_PAGE} header [aria-haspopup=menu]`);
  await clickOn(page, "Share");
  await clickOn(page, "Copy link");
  // The link has to be on the clipboard before the dialog further down pastes it.
  await untilShown(page, "Copied");
  await page.press("Escape");
  await openPage(page, "analysis");
  await clickOn(page, "Overview");
  await clickOn(page, "Import");
  await page.waitFor(`${DIALOG} input:focus`);
  // Text that is no link is refused and the dialog stays open, so the next attempt replaces it in
  // the same field.
  await page.type("the sales board");
  await page.press("Enter");
  await untilShown(page, "Invalid link");
  await page.press("Control+a");
  await page.press("Control+v");
  await page.press("Enter");
  await untilShown(page, "Install template");
  await page.click(`${DIALOG} input`);
  // Replaces the name that is already in the field.
  await page.press("Control+a");
  await page.type("My overview");
  await clickOn(page, "Confirm");
  await untilReads(page, SHOWN_TAB, "My overview");
  expect(await namesUnder(page, "Company overview")).toEqual(["My overview"]);

  await openPage(page, "appstore");
  await page.click("[data-app=AMAZON_ADS]");
  await clickOn(page, "BI reports");
  await page.waitFor(`${SHOWN_PAGE} [data-template=ads-search-terms]`);
  // Must follow the wait above: before any template is listed, this condition would already hold.
  await page.waitFor(`${SHOWN_PAGE}:not(:has([data-template=vendor-sales]))`);
}, 120_000);
