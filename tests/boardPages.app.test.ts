/*
 * Drives the Analysis tree, its boards and the Business pages through the running application, as
 * a person would with pointer and keys. The small helpers turn a name into something that can be
 * clicked: the tree is searched over the page's API for the node's id, and the id makes the
 * selector. Each test launches first and then goes on in the state its previous steps left, so the
 * steps can't be reordered. Between steps the helpers wait for what the screen shows, while the
 * stored tree and draft are read over the API.
 */
import type { BoardTreeNode } from "@korvane/protocol";
import type { TestPage } from "@korvane/shell/testing";
import { expect, test } from "vitest";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { composerContent, focusComposer, MESSAGE_FIELD, sendFromComposer } from "./composerInWindow.ts";
import { openPage } from "./navigationInWindow.ts";
import { clickOn, untilShown } from "./onScreen.ts";
import { launchWithPanel, SHOWN_TAB, sendInNewSession, THREAD, untilReads } from "./panelInWindow.ts";
import { reportedCodes } from "./processWatching.ts";
import { shareKorvane } from "./shareKorvane.ts";

const TREE = "nav[aria-label=Analysis]";
/**
 * Picks the panel that isn't hidden, so helpers built on it follow whichever tab is in front when
 * they run.
 */
const SHOWN_PAGE = "[role=tabpanel]:not([hidden])";
const LOADED_FRAME = `${SHOWN_PAGE} iframe[data-loaded]`;
const launch = shareKorvane({ signIn: true, env: { KORVANE_AGENT_SEED: "demo" } }, launchWithPanel);
const ANN = { accountId: "a1", companyId: "c1" };

/** "A(B C) D": children in brackets. */
async function outlineIn(page: TestPage): Promise<string> {
  // Calls itself for the children and leaves the brackets out for a node without any, so order and
  // nesting can be compared as one string.
  const outline = (nodes: BoardTreeNode[]): string =>
    nodes.map(({ name, children }) => `${name}${children.length > 0 ? `(${outline(children)})` : ""}`).join(" ");
  return outline((await page.call("dashboardTreeAPI.getSnapshot")).tree.nodes);
}

/**
 * Takes the first hit of the search. A name has to come first among the hits for its own text, and
 * a name that finds nothing throws here.
 */
async function rowOf(page: TestPage, name: string): Promise<string> {
  const { items } = await page.call("dashboardTreeAPI.searchNodes", { query: name });
  return `${TREE} [data-board-node="${items[0].nodeId}"]`;
}

/** Lets go only once the row under the pointer shows whether it takes the node. */
async function drag(page: TestPage, name: string, onto: string, look: "inside" | "refused"): Promise<void> {
  const target = await rowOf(page, onto);
  await page.movePointer(await rowOf(page, name));
  await page.pressPointer();
  await page.movePointer(target);
  // The pointer is let go after the row has shown its answer. Released earlier, the drop could be
  // tried before the tree has judged it.
  await page.waitFor(`${target}[data-drag=${look}]`);
  await page.releasePointer();
  // Waits until no row carries a drag mark, so the next step doesn't start in the middle of this
  // drag.
  await page.waitFor(`${TREE}:not(:has([data-drag]))`);
}

async function openBoard(page: TestPage, name: string): Promise<void> {
  await page.click(`${await rowOf(page, name)} button[class*=flex-1]`);
  await untilReads(page, SHOWN_TAB, name);
}

async function addToChat(page: TestPage): Promise<void> {
  await page.waitFor(LOADED_FRAME);
  await clickOn(page, "Add To Chat");
}

/** The page in the frame is another site's, so its buttons are reached as by keyboard. */
async function pressInFrame(page: TestPage, buttonNumber: number): Promise<void> {
  await page.waitFor(LOADED_FRAME);
  await page.evaluate((shown: string) => document.querySelector<HTMLElement>(`${shown} iframe`)?.focus(), SHOWN_PAGE);
  // Keys go to the application's page until the browser has heard where the focus is.
  const listen = () => {
    // Cleared before each probe, or a key heard in an earlier round would still be read and the
    // poll would never see undefined.
    delete document.body.dataset.key;
    document.onkeydown = ({ key }) => void Object.assign(document.body.dataset, { key });
  };
  const hearsKey = async () => {
    await page.evaluate(listen);
    await page.press("F13");
    return page.evaluate(() => document.body.dataset.key);
  };
  // Undefined means that the application's page didn't hear the probe, so the frame has the keys.
  // Probing with Tab instead would move the focus and spoil the count below.
  await expect.poll(hearsKey).toBeUndefined();
  // Counts from one: for button 3, three Tabs go from the start of the frame to its third stop,
  // and Enter presses it.
  for (let presses = 0; presses < buttonNumber; presses++) await page.press("Tab");
  await page.press("Enter");
}

test("boards are put in order, made in a chat and asked about, with the figures that are on screen", async () => {
  const app = await launch();
  const { page } = app;
  await openPage(page, "analysis");
  // Three brackets open here and two close, so Stores is still open. The first expectation closes
  // it after Europe, the second at once, because Europe has left it by then.
  const others = "Stores(All stores North America(Acme US(Kitchenware))";
  await drag(page, "Europe", "Acme US", "refused");
  expect(await outlineIn(page)).toBe(`Company overview ${others} Europe(Acme DE)) Advertising`);
  await drag(page, "Europe", "Advertising", "inside");
  // Polled, since the drag mark can be gone before the tree's snapshot has the move.
  await expect.poll(() => outlineIn(page)).toBe(`Company overview ${others}) Advertising(Europe(Acme DE))`);

  await openBoard(page, "Advertising");
  await untilShown(page, "No board available");
  await clickOn(page, "Create asset");
  await untilReads(page, MESSAGE_FIELD, 'Please create a board under the "Advertising" node.');
  await sendFromComposer(page);
  await untilReads(page, THREAD, "I published Sales overview");
  await untilReads(page, TREE, "Sales overview");

  await page.click('button[aria-label="New session"]');
  await openBoard(page, "Company overview");
  await addToChat(page);
  await untilReads(page, MESSAGE_FIELD, "Company overview");
  const draft = () => page.call("chatComposerDraftAPI.load", { scope: ANN, draftKey: "new" });
  // Both figures have to be in the draft in this order. An array is matched by its length too, so
  // a further module or value would fail.
  const modules = [{ title: "Last 7 days", snapshot: { values: [{ value: "2,310" }, { value: "82,040 USD" }] } }];
  await expect.poll(draft).toMatchObject({ biDashboard: { locatorType: "nodeId", context: { modules } } });
  expect(await accessibilityFaults(page, TREE)).toEqual([]);
  expect(await accessibilityFaults(page, "[data-slot=board-page]")).toEqual([]);

  const params = { mode: "create", name: "loading", markdown: "# Loading", sessionId: "s" };
  await page.call("agentAPI.control", { resource: "board", action: "publish", params });
  await sendInNewSession(page, "Hello");
  await focusComposer(page);
  await page.type("Keep this");
  await page.click(`${TREE} input`);
  await page.type("load");
  // Enter waits for the single hit, so that it can't act on a list that doesn't yet fit what was
  // typed.
  await untilShown(page, "1 result");
  await page.press("Enter");
  await untilReads(page, SHOWN_TAB, "loading");
  await addToChat(page);
  await untilShown(page, "Dashboard data is still loading.");
  // The board was turned down, and what had been typed before must have stayed in the composer.
  expect(await composerContent(page)).toMatchObject({ text: "Keep this" });
  expect(reportedCodes(app)).toEqual([]);
}, 120_000);

test("a business page opens signed in and may open others, and one that the person may not see says so", async () => {
  const { page } = await launch();
  await clickOn(page, "Business");
  await page.click("[data-business-menu=restricted]");
  // The refusal is looked for in the panel itself, as this entry opens a page like the others.
  await untilReads(page, SHOWN_PAGE, "Access forbidden");
  await page.click("[data-business-menu=orders]");
  await pressInFrame(page, 1);
  // The tab's name is awaited before the next press, because pressInFrame works on the panel that
  // is in front at that moment.
  await untilReads(page, SHOWN_TAB, "Disputes");
  await pressInFrame(page, 2);
  await untilReads(page, SHOWN_TAB, "Dataset details");
  await pressInFrame(page, 3);
  await untilReads(page, MESSAGE_FIELD, "What should I look at on /data-assets?");
});
