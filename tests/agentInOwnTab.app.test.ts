/*
 * Lets a scripted model steer a real store browser while a person uses the same one, and checks
 * that the agent acts on the page and element it has seen and leaves the person's tab in front.
 * The test queues a tool call with model.call, the app carries it out, and its result comes back
 * with the app's next request to the model server. The shop's pages are replaced by small ones
 * whose buttons note in window.did that they were pressed. The steps build on each other, since
 * element numbers hold from one snapshot to the next.
 */
import { startModelServer } from "@korvane/agent-core/testing";
import { startDisplay } from "@korvane/shell/testing";
import { expect, onTestFinished, test } from "vitest";
import { resolveStoreProfileDir } from "../src/main/browser-mode/runtime/profile/browserFolders.ts";
import { MESSAGE_FIELD, sendFromComposer } from "./composerInWindow.ts";
import {
  type BrowserPage,
  connectToProfile,
  findPage,
  findSidePanel,
  STEERABLE_BROWSERS,
} from "./extensionInBrowser.ts";
import { launchKorvane } from "./launchKorvane.ts";
import { CARD, textOf } from "./panelInWindow.ts";
import { openStore } from "./storesInWindow.ts";
import { pressControl } from "./threadInWindow.ts";

const SHOP = "https://sellercentral.amazon.com";
const SLOW = { timeout: 60_000 };

/** Its price field keeps digits only, as those of some frameworks do. */
const ORDERS = `<button onclick="did.push('download')">Download the orders</button>
  <ul><li>Order A <button onclick="did.push('cancel')">Cancel</button></li>
      <li>Order B <button onclick="did.push('cancel')">Cancel</button></li></ul>
  <input placeholder="Price" oninput="setTimeout(() => (this.value = this.value.replace(/[^0-9]/g, '')))">
  <button onclick="file.click()">Upload</button><input id="file" type="file" hidden>
  <button onclick="did.push('print'); print()">Print</button>
  <button onclick="setTimeout(() => window.open('/receipt'), 1000)">Receipt</button>
  <button onclick="let step = 0; const draw = () => {
    this.style.opacity = ++step / 5;
    step < 5 ? requestAnimationFrame(draw) : this.after('Express');
  }; draw()">Carrier</button>`;
/**
 * The delete button comes first here, as the download button does among the orders, so a click on
 * element 0 that lands in the wrong tab shows up as "delete".
 */
const LISTINGS = `<button onclick="did.push('delete')">Delete every listing</button><textarea></textarea>`;

/** A model that makes the calls that the test gives it, in the store, and tells what came of each. */
async function startSteeredModel() {
  // The calls still to be made and the results so far, shared between the server's handler and
  // call(). A result arrives with the request that follows its call, so both lists keep the same
  // order.
  const calls: [name: string, args: object][] = [];
  const told: string[] = [];
  let wake = () => {};
  const server = await startModelServer(async ({ messages, tools }, reply) => {
    // A request without tools gets plain words and must not use up a queued call.
    if (!tools) return reply.say("Orders");
    const last = messages.at(-1);
    // The last message is a tool's result except at the start of a turn, when it is the user's.
    if (last?.role === "tool") told.push(String(last.content));
    // After the last one nobody answers any more, until the server closes.
    while (calls.length === 0) {
      // The request stays open until call() wakes it. The loop then looks at the queue again, so a
      // wake without a call does no harm.
      await new Promise<void>((resolve) => {
        wake = resolve;
      });
    }
    const [name = "", args] = calls.shift() ?? [];
    reply.say({ kind: "tool", name, args: { storeId: "s1", ...args } });
  });
  onTestFinished(server.close);
  return {
    env: { DUNMERE_AI_GATEWAY_BASE_URL: server.address, KORVANE_AI_KEY: "k" },
    /** What the model is told, once that is there: the call may wait for the user. */
    call(name: string, args: object = {}): () => Promise<string> {
      // The result will land at the present end of the list. This holds for one call at a time: a
      // second one made before the first has its result would get the same place.
      const place = told.length;
      calls.push([name, args]);
      wake();
      return async () => {
        await expect.poll(() => told.length, SLOW).toBeGreaterThan(place);
        return told[place] ?? "";
      };
    },
  };
}

function show(page: BrowserPage, html: string): Promise<void> {
  // Replaces the body and starts an empty record. The inline handlers find "did" as a global of
  // the window, so it has to be there before a button is pressed.
  return page.evaluate((content) => {
    Object.assign(window, { did: [] });
    document.body.innerHTML = content;
  }, html);
}

const doneIn = (page: BrowserPage) => page.evaluate(() => Reflect.get(window, "did") as string[]);

test("a closed store is open at the agent's first look, after a single security check", async () => {
  const model = await startSteeredModel();
  const { page, services } = await launchKorvane({ signIn: true, env: model.env });
  await page.waitFor(MESSAGE_FIELD);
  await sendFromComposer(page, "Which orders are unshipped?");
  expect(await model.call("bm_snapshot")()).toContain("Sign in to sellercentral.amazon.com");
  // Opening the store and looking at it for the first time share one check; a second start would
  // mean that the store was opened or checked twice.
  expect(services.calls({ path: "*/self-check/start" })).toHaveLength(1);
}, 120_000);

test("the agent works the page and the element that it has seen, whatever the person does meanwhile", async () => {
  // Only a browser with a window has a print preview.
  const display = await startDisplay();
  onTestFinished(display.stop);
  const model = await startSteeredModel();
  const { page, paths } = await launchKorvane({
    signIn: true,
    display: display.name,
    env: { ...STEERABLE_BROWSERS, ...model.env },
  });
  await openStore(page, "s1");
  const browser = await connectToProfile(resolveStoreProfileDir(paths.userDataDir, { companyId: "c1", storeId: "s1" }));
  async function openTab(path: string, html: string): Promise<BrowserPage> {
    await browser.createPage(SHOP + path);
    const tab = await findPage(browser, path);
    // The page that is served must have arrived first, or its loading would wipe out the content
    // put in its place.
    await expect.poll(tab.text, SLOW).toContain("stands in for");
    await show(tab, html);
    return tab;
  }
  const panel = await findSidePanel(browser);
  await openTab("/home", "");
  await expect.poll(panel.text, SLOW).toContain("sellercentral.amazon.com");

  await page.waitFor(MESSAGE_FIELD);
  await sendFromComposer(page, `Download the orders from ${SHOP}/orders, then open ${SHOP}/next`);
  expect(await model.call("bm_navigate", { url: `${SHOP}/orders` })()).toContain('"ok":true');
  const orders = await findPage(browser, "/orders");
  await show(orders, ORDERS);
  // The snapshot numbers the elements from 0 in page order: download, two cancels, price, upload,
  // print, receipt, carrier. The hidden file input gets no number, so Print is 5 and Carrier is 7.
  expect(await model.call("bm_snapshot")()).toMatch(/"Download the orders".*"row":"Order B"/);
  // Not awaited yet: the click waits for the approval on the card, and the person changes tabs in
  // the meantime.
  const clicked = model.call("bm_click", { elementIndex: 0 });
  await expect
    .poll(() => textOf(page, CARD), SLOW)
    .toMatch(/Click “Download the orders”.*Acme US.*sellercentral\.amazon\.com/s);

  const listings = await openTab("/listings", LISTINGS);
  await listings.evaluate(() => document.querySelector("textarea")?.focus());
  // Allows the whole website and not just this click, so the steps below go on without another
  // card.
  await pressControl(page, "Everything on this website", CARD);
  expect(await clicked()).toContain('"ok":true');
  // The click was asked for on the orders page and must land there, though the listings are in
  // front by the time it is approved.
  expect([await doneIn(orders), await doneIn(listings)]).toEqual([["download"], []]);
  // Runs inside the page: true while the tab is the visible one and the cursor is still in its
  // text area.
  const isWithPerson = () => document.visibilityState === "visible" && document.activeElement?.localName === "textarea";
  expect(await listings.evaluate(isWithPerson)).toBe(true);

  // Changes the words beside the first Cancel button after the agent's look. Pressing element 1
  // would now cancel another order, so the click is refused.
  await orders.evaluate(() => document.querySelector("li")?.firstChild?.replaceWith("Order C "));
  expect(await model.call("bm_click", { elementIndex: 1 })()).toMatch(/now stands beside .*Order C.* nothing was done/);
  // The field drops the point a moment after the input, leaving 1250 for 12.50. The agent has to
  // hear that the price is wrong; typing 1250 itself is fine.
  expect(await model.call("bm_type", { elementIndex: 3, text: "12.50" })()).toMatch(/"ok":false.*now holds .*1250/);
  expect(await model.call("bm_type", { elementIndex: 3, text: "1250" })()).toContain('"value":"1250"');
  await model.call("bm_snapshot")();
  // A menu opens as fast as in front.
  await model.call("bm_click", { elementIndex: 7 })();
  // "Express" appears on the fifth animation frame, and browsers hold such frames back in a tab
  // that isn't in front, as this one isn't.
  expect(await model.call("bm_snapshot")()).toContain("Express");
  expect(await model.call("bm_click", { elementIndex: 4 })()).toMatch(/takes a file.*request_user_waiting/);

  // A tab that the shop opens late doesn't stay over the person's.
  await model.call("bm_click", { elementIndex: 6 })();
  // The receipt opens a second after its button was pressed, when the click may long have been
  // answered.
  const receipt = await findPage(browser, "/receipt");
  await expect.poll(() => listings.evaluate(isWithPerson)).toBe(true);
  await browser.closePage(receipt.pageId);

  const print = () => model.call("bm_click", { elementIndex: 5 })();
  // The first press reports the preview that it opened. The second is turned away, as the page
  // can't be worked while the preview is up.
  expect(await print()).toMatch(/opened the print preview.*don't repeat it/);
  expect(await print()).toMatch(/nothing can be done here: the print preview is open/);
  expect(await model.call("bm_navigate", { url: `${SHOP}/next` })()).toContain('"ok":true');
  // The preview is left to the person, with what they may have typed beneath it.
  expect((await findPage(browser, "/next")).pageId).not.toBe(orders.pageId);
  expect(await listings.evaluate(() => location.pathname)).toBe("/listings");

  await browser.createPage("chrome://version");
  await expect.poll(panel.text, SLOW).toContain("About Version");
  await model.call("bm_switch_tab")();
  // The pattern doesn't cross a closing brace, so "active" must belong to the same tab as the
  // address.
  expect(await model.call("bm_tabs")()).toMatch(/chrome:\/\/version[^}]*"active":true/);
}, 240_000);
