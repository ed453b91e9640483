/*
 * Covers a board's whole way through the application: moved in the tree, made by the agent,
 * reloaded when it changes, handed to the chat with its figures, framed from the console, and
 * installed from templates. The tests act on the window as a person does, and use the page's API
 * to publish boards and to read the tree, the draft and the install jobs. The local services are
 * slowed down where a step has to happen while an install is still running. Each test launches for
 * itself and builds on its own earlier steps, so their order matters.
 */
import { chatRequest } from "@korvane/agent-core/testing";
import { BiHandoffMessage, type BoardTemplate, type BoardTreeNode, checked } from "@korvane/protocol";
import type { TestPage } from "@korvane/shell/testing";
import { expect, test, vi } from "vitest";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { connect, patiently, run } from "./chatInWindow.ts";
import { composerContent, focusComposer, MESSAGE_FIELD, sendFromComposer } from "./composerInWindow.ts";
import type { Korvane } from "./launchKorvane.ts";
import { logOut, openCompanyList, openPage, SHOWN_PAGE, switchCompany } from "./navigationInWindow.ts";
import { clickOn, untilGone, untilShown } from "./onScreen.ts";
import { launchWithPanel, SHOWN_TAB, sendInNewSession, THREAD, untilReads } from "./panelInWindow.ts";
import { reportedCodes } from "./processWatching.ts";
import { shareKorvane } from "./shareKorvane.ts";

const TREE = "nav[aria-label=Analysis]";
const LOADED_FRAME = `${SHOWN_PAGE} iframe[data-loaded]`;
const launch = shareKorvane({ signIn: true, env: { KORVANE_AGENT_SEED: "demo" } }, launchWithPanel);
const ANN = { accountId: "a1", companyId: "c1" };

/** "A(B C) D": children in brackets. */
async function outlineIn(page: TestPage): Promise<string> {
  // For a group A with the children B and C, followed by D, the inner call gives "B C", which is
  // put in brackets behind A, and D is joined on with a space.
  const outline = (nodes: BoardTreeNode[]): string =>
    nodes.map(({ name, children }) => `${name}${children.length > 0 ? `(${outline(children)})` : ""}`).join(" ");
  return outline((await page.call("dashboardTreeAPI.getSnapshot")).tree.nodes);
}

async function rowOf(page: TestPage, name: string): Promise<string> {
  // The id is looked up anew on each call, so a board published a moment ago can be found too. The
  // first hit is taken, whatever else the search finds.
  const { items } = await page.call("dashboardTreeAPI.searchNodes", { query: name });
  return `${TREE} [data-board-node="${items[0].nodeId}"]`;
}

/** Lets go only once the row under the pointer shows whether it takes the node. */
async function drag(page: TestPage, name: string, onto: string, look: "inside" | "refused"): Promise<void> {
  // Both rows are known by their ids, so the selector still fits after the tree has been redrawn
  // during the drag.
  const target = await rowOf(page, onto);
  await page.movePointer(await rowOf(page, name));
  await page.pressPointer();
  await page.movePointer(target);
  await page.waitFor(`${target}[data-drag=${look}]`);
  await page.releasePointer();
  await page.waitFor(`${TREE}:not(:has([data-drag]))`);
}

async function openBoard(page: TestPage, name: string): Promise<void> {
  // A row can hold other buttons as well, so the one with flex-1 in its class is picked. The wait
  // for the tab's name keeps later steps off the board that was in front before.
  await page.click(`${await rowOf(page, name)} button[class*=flex-1]`);
  await untilReads(page, SHOWN_TAB, name);
}

async function addToChat(page: TestPage): Promise<void> {
  // Without this wait the board might be asked for its figures before it has any.
  await page.waitFor(LOADED_FRAME);
  await clickOn(page, "Add To Chat");
}

/** The page in the frame is another site's, so its buttons are reached as by keyboard. */
async function pressInFrame(page: TestPage, buttonNumber: number): Promise<void> {
  await page.waitFor(LOADED_FRAME);
  await page.evaluate((shown: string) => document.querySelector<HTMLElement>(`${shown} iframe`)?.focus(), SHOWN_PAGE);
  // Keys go to the application's page until the browser has heard where the focus is.
  const listen = () => {
    // Each round forgets the last key first. Otherwise one early F13 would be read again and
    // again, and the poll would run out.
    delete document.body.dataset.key;
    document.onkeydown = ({ key }) => void Object.assign(document.body.dataset, { key });
  };
  const hearsKey = async () => {
    await page.evaluate(listen);
    await page.press("F13");
    return page.evaluate(() => document.body.dataset.key);
  };
  await expect.poll(hearsKey).toBeUndefined();
  // The count starts at one, and it relies on the focus being at the start of the frame, as
  // nothing in there has been pressed since it was focused.
  for (let presses = 0; presses < buttonNumber; presses++) await page.press("Tab");
  await page.press("Enter");
}

const DIALOG = "[data-slot=dialog-popup]";
const card = (code: string) => `[data-slot=analysis-page] [data-template=${code}]`;
/**
 * The order counts: cards are chosen in it, and the names found under Advertising at the end are
 * expected in it. The values are the names under which the dialog and the tree show these
 * templates.
 */
const CHOSEN = {
  "vendor-sales": "Vendor sales",
  "ads-campaigns": "Campaign performance",
  "weekly-review": "Weekly review",
  "ads-search-terms": "Search terms",
  "returns-analysis": "Returns analysis",
};

async function preview(page: TestPage, code: string): Promise<void> {
  await page.movePointer(card(code));
  // The card also has a checkbox, which carries a role. Leaving out buttons with a role keeps this
  // click from choosing the template.
  await page.click(`${card(code)} button:not([role])`);
  await page.waitFor(`${DIALOG} iframe[data-loaded]`);
  await clickOn(page, "Cancel");
  // The dialog has to be gone before the next card is touched, or it could lie over it.
  await untilGone(page, "Cancel");
}

/** How far below the search field a card lies. */
const depthOf = (page: TestPage, code: string) =>
  page.evaluate((selector: string) => {
    // Both tops are measured from the window's edge, so scrolling cancels out: a field at 100 and
    // a card at 460 give 360, and so do 60 and 420.
    const topOf = (found: string) => (document.querySelector(found) as Element).getBoundingClientRect().top;
    return topOf(selector) - topOf("[data-slot=analysis-page] input");
  }, card(code));

async function chooseGroup(page: TestPage, template: string, group: string): Promise<void> {
  // The label begins with the template's name and a colon. With the colon in the selector, a name
  // that merely begins like another doesn't match.
  await page.click(`${DIALOG} button[aria-label^="${template}: "]`);
  await clickOn(page, group);
}

async function namesUnder(page: TestPage, group: string): Promise<string[]> {
  const { nodes }: { nodes: BoardTreeNode[] } = (await page.call("dashboardTreeAPI.getSnapshot")).tree;
  // Looks at the top level of the tree alone. A group that isn't there gives an empty list, just
  // as one without children does.
  return nodes.find(({ name }) => name === group)?.children.map(({ name }) => name) ?? [];
}

/** Frames the board as its page does, and asks it for its card as soon as it has announced itself. */
async function cardOfFramedBoard({ page, services }: Korvane, targetPath: string) {
  // The far expiry keeps the handoff from running out while the test is under way.
  const handoff = { account: "a1", company: "c2", targetPath, expiresAt: Number.MAX_SAFE_INTEGER };
  // The key "board" is the sessionId in the address framed below; the two have to stay the same.
  services.patchState({ handoffs: { board: handoff } });
  const askForCard = (src: string) =>
    new Promise((resolve) => {
      const frame = Object.assign(document.createElement("iframe"), { src });
      // Listening starts before the frame is added to the page, so its first message can't be
      // missed.
      addEventListener("message", ({ source, origin, data }) => {
        // Other windows can post messages here as well, and one of theirs would otherwise be taken
        // for the answer.
        if (source !== frame.contentWindow) return;
        // The announcement leads to the question, and whatever the frame says next is the answer.
        // A refusal would therefore come back too, and fail at the comparison instead of running
        // into a timeout.
        if (data.type !== "KORVANE_BI_CAPABILITIES") return resolve(data);
        const { boardUrl, registrationId } = data;
        const question = {
          type: "KORVANE_BI_REQUEST_BOARD_CARD",
          version: 2,
          requestId: "r",
          boardUrl,
          registrationId,
        };
        // Sent to the origin that the announcement came from, so it isn't delivered if the frame
        // has moved on to another one.
        frame.contentWindow?.postMessage(question, origin);
      });
      document.body.append(frame);
    });
  const answer = await page.evaluate(askForCard, `${services.consoleUrl}/desktop/handoff?sessionId=board`);
  return checked(BiHandoffMessage, answer);
}

test("boards are put in order, made in a chat and asked about, with the figures that are on screen", async () => {
  const app = await launch();
  const { page } = app;
  await openPage(page, "analysis");
  // Stores is left open at the end. What follows in each expectation shows whether Europe is still
  // in it.
  const others = "Stores(All stores North America(Acme US(Kitchenware))";
  await drag(page, "Europe", "Acme US", "refused");
  expect(await outlineIn(page)).toBe(`Company overview ${others} Europe(Acme DE)) Advertising`);
  await drag(page, "Europe", "Advertising", "inside");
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
  // As after a search for it.
  await page.click(`${TREE} input`);
  await addToChat(page);
  await untilReads(page, `${MESSAGE_FIELD}:focus`, "Company overview");
  const draft = () => page.call("chatComposerDraftAPI.load", { scope: ANN, draftKey: "new" });
  // The values are compared as the board displays them, with separators and currency, not as bare
  // numbers.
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
  await untilShown(page, "1 result");
  await page.press("Enter");
  await untilReads(page, SHOWN_TAB, "loading");
  await openBoard(page, "Company overview");
  // The search has opened a list of hits, which has to be closed before the tree is clicked again.
  await page.waitFor("body:not(:has([role=listbox]))");
  // The board is now reached from the tree and no longer from the search, after another one has
  // been in front.
  await openBoard(page, "loading");
  await addToChat(page);
  await untilShown(page, "Dashboard data is still loading.");
  // An add that is turned down must leave the draft as it was.
  expect(await composerContent(page)).toMatchObject({ text: "Keep this" });
  expect(reportedCodes(app)).toEqual([]);
}, 120_000);

test("a board that the agent changes is loaded anew, in front or behind, and goes to the chat with its new figures", async () => {
  const { page } = await launch();
  const publish = (fields: object, orders: string) => {
    // The given fields come last, so they add the mode and the name or node id, and would win over
    // the defaults.
    const params = { markdown: `# Orders\n\n- **Orders**: ${orders}`, sessionId: "s", ...fields };
    return page.call("agentAPI.control", { resource: "board", action: "publish", params });
  };
  const { data } = await publish({ mode: "create", name: "Orders" }, "1");
  // The updates below name the board by this id, so they change the same node and don't make
  // another.
  const { nodeId }: BoardTreeNode = data;
  await openPage(page, "analysis");
  await openBoard(page, "Orders");
  await page.waitFor(LOADED_FRAME);
  const figuresInComposer = async () => {
    const { contentParts } = await page.call("chatComposerDraftAPI.load", { scope: ANN, draftKey: "new" });
    // Takes the digits that follow "Orders: at the start of a JSON string, so "Orders: 2" gives 2.
    // Without any such figure the result is null and the poll goes on.
    return JSON.stringify(contentParts).match(/(?<="Orders: )\d+/g);
  };
  // The board is on screen during this update, while the next two reach it with Home in front.
  await publish({ mode: "update", nodeId }, "2");
  await addToChat(page);
  await expect.poll(figuresInComposer).toEqual(["2"]);
  await openPage(page, "home");
  // Awaited one by one, so 4 is certain to be the last state published.
  for (const orders of ["3", "4"]) await publish({ mode: "update", nodeId }, orders);
  await openPage(page, "analysis");
  await openBoard(page, "Orders");
  await addToChat(page);
  // What was added first keeps its 2, and the new part has 4. The 3 was replaced before anything
  // was added, so it must not turn up.
  await expect.poll(figuresInComposer).toEqual(["2", "4"]);
});

test("a business page opens signed in and may open others, and one that the person may not see says so", async () => {
  const { page } = await launch();
  await clickOn(page, "Business");
  await page.click("[data-business-menu=restricted]");
  await untilReads(page, SHOWN_PAGE, "Access forbidden");
  await page.click("[data-business-menu=orders]");
  await pressInFrame(page, 1);
  await untilReads(page, SHOWN_TAB, "Disputes");
  await pressInFrame(page, 2);
  await untilReads(page, SHOWN_TAB, "Dataset details");
  await pressInFrame(page, 3);
  await untilReads(page, MESSAGE_FIELD, "What should I look at on /data-assets?");
});

test("a board from the chat is served by the console, and a company switch during an install asks first", async () => {
  const app = await launch();
  const { page, services } = app;
  // Each test has boards of its own: these are of another company, the templates below another person's.
  await switchCompany(page, "Beta Trading");
  await connect(app);
  // The names and headings expected below are the English ones.
  await page.call("agentAPI.control", { resource: "preference", action: "update", params: { uiLocale: "en" } });
  await run(app, chatRequest("board"));
  // The chat's board is expected in the last group at the top level, so this also fails if the
  // group is put elsewhere.
  const reports: BoardTreeNode = (await page.call("dashboardTreeAPI.getSnapshot")).tree.nodes.at(-1);
  expect(reports).toMatchObject({ name: "Reports", children: [{ name: "Sales overview", hasPublishedContent: true }] });
  const modules = [{ title: "Key figures" }, { title: "Best sellers" }, { title: "What to watch" }];
  // The address comes from the tree, so the console is asked for the very board that the agent has
  // just published.
  expect(await cardOfFramedBoard(app, reports.children[0]?.url ?? "")).toMatchObject({
    biDashboard: { title: "Sales overview", context: { modules } },
  });

  const templates: BoardTemplate[] = (await page.call("dashboardInstallAPI.listTemplates")).items;
  // A null parent names no group for any of the templates.
  const items = templates.map(({ templateCode, templateName: name }) => ({ templateCode, name, parentNodeId: null }));
  // Each upload takes two seconds until the question has been seen.
  services.addFault({ path: "/boards/*", delayMs: 2_000 });
  // The list is opened before the install starts, so that a single click is left to do while the
  // uploads are slow.
  await openCompanyList(page);
  await untilShown(page, "Acme");
  const { jobId } = await page.call("dashboardInstallAPI.startBatchInstall", { items });
  await clickOn(page, "Acme");
  await untilShown(page, "Any template installation in progress will stop");
  services.clearFaults();
  // Declining has to leave the job running; the wait below depends on it.
  await clickOn(page, "Cancel");
  await untilGone(page, "Continue switching");

  await vi.waitFor(async () => {
    const status = await page.call("dashboardInstallAPI.getBatchInstallStatus", { jobId });
    // Six templates in all: five arrive and one fails, and the failure doesn't keep the job from
    // being completed.
    expect(status).toMatchObject({ state: "completed", succeeded: 5, failed: 1 });
    expect(status.items.at(-1)).toMatchObject({ templateCode: "returns-analysis", state: "failed" });
  }, patiently);
  expect(reportedCodes(app)).toEqual([]);
}, 120_000);

test("templates are looked at, sent to two groups and installed while the person is elsewhere", async () => {
  const { page, services, signIn } = await launch();
  // Going on as another person gives a tree that the installs of the previous test haven't
  // touched.
  await logOut(page);
  await signIn({ account: "a2" });
  await openPage(page, "analysis");
  await clickOn(page, "Template center");
  await preview(page, "vendor-sales");
  await preview(page, "weekly-review");
  const previews = services.calls({ service: "console", path: "/bi/templates/*" });
  // One request for each preview, in the order of the clicks. A card that loaded its preview
  // unasked would add to the list.
  expect(previews.map(({ path }) => path)).toEqual(["/bi/templates/vendor-sales.md", "/bi/templates/weekly-review.md"]);

  // Measured while nothing is chosen yet, to be compared once all five are.
  const depth = await depthOf(page, "returns-analysis");
  for (const code of Object.keys(CHOSEN)) {
    await page.movePointer(card(code));
    await page.click(`${card(code)} [role=checkbox]`);
  }
  // The second card is still where it was when the first was chosen.
  expect(await depthOf(page, "returns-analysis")).toBe(depth);
  expect(await accessibilityFaults(page, "[data-slot=analysis-page]")).toEqual([]);
  await clickOn(page, "Batch install");
  // Switches to the choice that isn't on yet; after it, each template is given a group of its own.
  await page.click(`${DIALOG} [role=radio]:not([aria-checked=true])`);
  for (const name of Object.values(CHOSEN))
    await chooseGroup(page, name, name === "Vendor sales" ? "Stores" : "Advertising");
  expect(await accessibilityFaults(page, DIALOG)).toEqual([]);
  // Each upload takes two seconds until the person has gone.
  services.addFault({ path: "/boards/*", delayMs: 2_000 });
  await clickOn(page, "Start install");
  await untilShown(page, "Installation started");
  // The dialog is closed and the page left while uploads are still held back, so the install must
  // go on without either.
  await page.press("Escape");
  await openPage(page, "home");
  await page.waitFor("[data-slot=home]");
  services.clearFaults();
  // Four and one make the five chosen. The message has to reach the person on Home, where the
  // install wasn't started.
  await untilShown(page, "Installed 4, 1 failed");
  await untilShown(page, "Failed: Returns analysis");
  // The whole list is compared: three in the chosen order, without Returns analysis, which failed.
  // Stores had children before, so there it is enough that the new one is among them.
  expect(await namesUnder(page, "Advertising")).toEqual(["Campaign performance", "Weekly review", "Search terms"]);
  expect(await namesUnder(page, "Stores")).toContain("Vendor sales");

  await openPage(page, "analysis");
  await clickOn(page, "Company overview");
  await page.waitFor("[data-slot=board-page] iframe[data-loaded]");
  await page.click(`${SHOWN_PAGE} header [aria-haspopup=menu]`);
  await clickOn(page, "Share");
  // The link stays on the clipboard until it is pasted into the import dialog further down.
  await clickOn(page, "Copy link");
  await untilShown(page, "Copied");
  await page.press("Escape");
  await openPage(page, "analysis");
  await clickOn(page, "Overview");
  await clickOn(page, "Import");
  await page.waitFor(`${DIALOG} input:focus`);
  // Text that is no link comes first, to see that it is refused and that the field can still be
  // used afterwards.
  await page.type("the sales board");
  await page.press("Enter");
  await untilShown(page, "Invalid link");
  // Selects the refused text, so that the link replaces it and isn't added to its end.
  await page.press("Control+a");
  await page.press("Control+v");
  await page.press("Enter");
  await untilShown(page, "Install template");
  await page.click(`${DIALOG} textarea`);
  await page.press("Control+a");
  // Three times 52 characters, 156 in all, meant to need more than one line.
  await page.type("A long name that somebody else has given this board ".repeat(3));
  // Nothing is cut off if the content is no taller than the box. The click above has already found
  // a textarea, so the check can't pass for want of one.
  const isInSight = () => [...document.querySelectorAll("textarea")].every((it) => it.scrollHeight <= it.clientHeight);
  expect(await page.evaluate(isInSight)).toBe(true);
  await page.press("Control+a");
  await page.type("My overview");
  await clickOn(page, "Confirm");
  await untilReads(page, SHOWN_TAB, "My overview");
  expect(await namesUnder(page, "Company overview")).toEqual(["My overview"]);

  await openPage(page, "appstore");
  await page.click("[data-app=AMAZON_ADS]");
  await clickOn(page, "BI reports");
  await page.waitFor(`${SHOWN_PAGE} [data-template=ads-search-terms]`);
  // Comes after the wait for a template that belongs here. On its own it would also hold while the
  // list is still empty.
  await page.waitFor(`${SHOWN_PAGE}:not(:has([data-template=vendor-sales]))`);
}, 120_000);
