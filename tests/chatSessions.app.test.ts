/*
 * Takes sessions through everything that can interrupt them: questions, approvals, refused
 * requests, archiving, a failed save, a company switch, a restart and a quit. Each test gets its
 * application from `launch`, which sets the window's size and connects the chat port, so a turn
 * can be sent through the composer or straight over the bridge by `run`. What the window shows is
 * compared with the agent's snapshots and with the plan files on disk. Steps build on the screen
 * that the step before has left, so the waits between them belong to the test.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { chatRequest } from "@korvane/agent-core/testing";
import type { TestPage } from "@korvane/shell/testing";
import { expect, test } from "vitest";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { connect, orderFault, run } from "./chatInWindow.ts";
import { ASSISTANT, composerContent, focusComposer, MESSAGE_FIELD, sendFromComposer } from "./composerInWindow.ts";
import type { Korvane } from "./launchKorvane.ts";
import { openPage, SHOWN_PAGE } from "./navigationInWindow.ts";
import { clickOn, untilShown } from "./onScreen.ts";
import {
  CARD,
  chooseInMenu,
  focusedName,
  launchWithPanel,
  SHOWN_TAB,
  sendInNewSession,
  sessionRow,
  THREAD,
  textOf,
  untilReads,
} from "./panelInWindow.ts";
import { shareKorvane } from "./shareKorvane.ts";
import { pressControl } from "./threadInWindow.ts";

const PENNANT = '[aria-label="Waiting for you"] svg';
const HEADER = `${ASSISTANT} header`;
/**
 * Exists only while the shown page can be edited. A plan that has been decided on has no such box,
 * and the plan test relies on that.
 */
const EDITOR = `${SHOWN_PAGE} [role=textbox]`;
const ALERT = `${SHOWN_PAGE} [role=alert]`;
const TABS = "[data-slot=tab-bar] [role=tab]";
/**
 * With `:enabled`, a wait for this lasts until the card takes a decision, not just until its
 * options are drawn.
 */
const APPROVE = `${CARD} [data-slot=option]:enabled`;
const MESSAGE_AREA = `${ASSISTANT} [role=textbox]`;
/**
 * Markdown that is easily damaged on the way through an editor. By CommonMark's rules a closing
 * `**` between a punctuation mark and a letter doesn't end bold text, yet the plan test expects
 * these words in a `strong`, and the whole passage back in the file unchanged.
 */
const DETAILS = "\n**重要：**请看\n\n* [x] Photos\n* [ ] Texts\n\n|Week|Goal|\n|-|-|\n|1|200|\n";

/** Presses Tab until the control of that name has the focus, and then the key. */
async function byKeys(page: TestPage, name: string, key = "Enter", tab = "Tab"): Promise<void> {
  for (let stop = 0; stop < 10; stop++) {
    // The focus moves before the name is compared, so a control that has the focus already is
    // passed over at first. Give "Shift+Tab" to search backwards from where the focus is.
    await page.press(tab);
    if ((await focusedName(page)).includes(name)) return page.press(key);
  }
  throw new Error(`Tab doesn't lead to "${name}"`);
}

async function untilCardHasFocus(page: TestPage, heading: string): Promise<void> {
  await untilReads(page, `${CARD}:focus h3`, heading);
}

/** Where a question takes only text. */
async function untilFieldHasFocus(page: TestPage, heading: string): Promise<void> {
  await untilReads(page, `${CARD}:has(textarea:focus) h3`, heading);
}

async function expectCardWhole(page: TestPage): Promise<void> {
  const sticksOut = (selector: string) => {
    const edge = document.querySelector(selector)?.getBoundingClientRect();
    return [...document.querySelectorAll(`${selector} :is(button, input)`)].some((control) => {
      const { left, right, bottom } = control.getBoundingClientRect();
      // The sides are held against the card, but the bottom against the window. With a card from
      // 1100 to 1500, a button that ends at 1510 sticks out, and so does one that reaches 810 in a
      // window 800 high.
      return !edge || left < edge.left || right > edge.right || bottom > innerHeight;
    });
  };
  expect(await page.evaluate(sticksOut, CARD)).toBe(false);
  expect(await accessibilityFaults(page, CARD)).toEqual([]);
}

async function rename(page: TestPage, title: string, newTitle: string): Promise<void> {
  await chooseInMenu(page, title, "Rename");
  await page.waitFor('input[aria-label="Rename"]:focus');
  await page.type(newTitle);
  await page.press("Enter");
}

/**
 * Polls, since the words come back to the composer some time after the step that returns them.
 * Without a list of attachments it demands that there are none.
 */
const untilWritten = ({ page }: Korvane, text: string, attachments: string[] = []) =>
  expect.poll(() => composerContent(page)).toEqual({ text, attachments });

/**
 * The fault has to be in place before the message goes out. This returns when the error is on
 * screen and doesn't check the composer; that is left to `untilWritten`.
 */
async function sendRefused(app: Korvane, text: string): Promise<void> {
  await orderFault(app, { chat: "chat-request", error: { code: "DISK_FULL", message: "The disk is full" } });
  await sendFromComposer(app.page, text);
  await untilShown(app.page, "The disk is full");
}

const share = shareKorvane({ signIn: true, env: { KORVANE_AGENT_SPEED: "0.3" } }, launchWithPanel);

async function launch(): Promise<Korvane> {
  const app = await share();
  // A restart forgets the size.
  await app.page.resize(1525, 800);
  // `run` finds its answers among the envelopes heard by the window, so the listening must have
  // begun before a test sends anything that way.
  return connect(app);
}

test("whatever waits flies its pennant, questions are answered by keys alone, and approvals do what was chosen", async () => {
  const { page } = await launch();
  await sendFromComposer(page, "plan");
  await untilCardHasFocus(page, "Implement this plan?");
  await expectCardWhole(page);
  await sendInNewSession(page, "approve");
  await untilCardHasFocus(page, "Steel flasks");
  await sendInNewSession(page, "ask");
  await untilCardHasFocus(page, "Which period");
  // The session in front is "ask", which is why only the other two rows are checked, and as rows
  // that aren't current.
  for (const title of ["plan", "approve"]) await page.waitFor(`${sessionRow(title)}:not([aria-current]) ${PENNANT}`);

  await byKeys(page, "Last 7 days");
  await untilCardHasFocus(page, "Which figures");
  await byKeys(page, "Stock", "Space");
  await byKeys(page, "Confirm");
  await untilFieldHasFocus(page, "anything else");
  // The text field has the focus here and "Previous" is reached backwards from it, so this one
  // search goes by Shift+Tab.
  await byKeys(page, "Previous", "Enter", "Shift+Tab");
  await untilReads(page, `${CARD} [aria-checked=true]`, "Stock");
  await byKeys(page, "Sales", "Space");
  await page.press("Control+Enter");
  await untilFieldHasFocus(page, "anything else");
  await page.type("Only the US store");
  await expectCardWhole(page);
  await page.press("Control+Enter");
  await untilReads(page, THREAD, "know? Only the US store");
  // A dot doesn't match a line break, so the second question and its answer must stand on one
  // line, while `\s+` allows for any break between the two pairs. "Stock" was ticked first, yet
  // "Sales" is listed first.
  expect(await textOf(page, THREAD)).toMatch(/cover\? Last 7 days\s+.*you\? Sales, Stock/);
  await page.waitFor(`${MESSAGE_FIELD}:focus`);

  await page.click(sessionRow("approve"));
  await untilReads(page, CARD, "25.00 → 35.00");
  await expectCardWhole(page);
  await clickOn(page, "View in tab");
  await untilReads(page, SHOWN_TAB, "Steel flasks");
  await clickOn(page, "Reject");
  await untilReads(page, CARD, "Garden hoses");
  await clickOn(page, "Allow once");
  await untilReads(page, THREAD, "I changed 1 of 2 budgets.");
  const { items } = await page.call("agentAPI.chat.getSessionList", { keyword: "approve" });
  const { messages } = await page.call("agentAPI.chat.getSnapshot", items[0].sessionId);
  const parts: { type: string }[] = messages.flatMap((message: { parts: unknown[] }) => message.parts);
  // Other fields of a part are ignored, but the number of parts and their order count: Steel
  // flasks was rejected and so cancelled, Garden hoses was allowed and succeeded.
  expect(parts.filter(({ type }) => type === "action-approval")).toMatchObject([
    {
      preview: { title: expect.stringContaining("Steel flasks") },
      authorizationStatus: "rejected",
      toolExecutionStatus: "cancelled",
    },
    {
      preview: { title: expect.stringContaining("Garden hoses") },
      authorizationStatus: "allowed",
      toolExecutionStatus: "succeeded",
    },
  ]);

  await page.click(sessionRow("plan"));
  await page.click(`${CARD} button[aria-label="Close plan review"]`);
  await expect.poll(() => textOf(page, `nav ${PENNANT}`)).toBeNull();
});

test("a refused name springs back, and a session archived in mid-answer takes a message once it is unarchived", async () => {
  const app = await launch();
  const { page } = app;
  await sendFromComposer(page, "Lamps");
  await untilReads(page, THREAD, "sample figures");
  await rename(page, "Lamps", "Garden lights");
  await untilReads(page, HEADER, "Garden lights");

  const error = { code: "STORE_BUSY", message: "The store is busy" };
  // The header has shown the first new name by now, so it is the second rename that meets the
  // fault.
  await orderFault(app, { chat: "chat-session-title-update", error });
  await rename(page, "Garden lights", "Refused");
  await untilShown(page, "Could not rename the session.");
  await page.waitFor(sessionRow("Garden lights"));
  // An exact comparison, so nothing of "Refused" may be left in the header after the row has its
  // old name back.
  expect(await textOf(page, HEADER)).toBe("Garden lights");
  expect(await accessibilityFaults(page, '[aria-label="Assistant history"]')).toEqual([]);

  await sendFromComposer(page, "slow");
  await untilReads(page, THREAD, "Day 2:");
  await chooseInMenu(page, "Garden lights", "Archive");
  await clickOn(page, "Archived");
  await page.waitFor(`${ASSISTANT} [role=textbox][contenteditable=false]`);
  // The answer ends while its session is archived.
  const { items } = await page.call("agentAPI.chat.getSessionList", {});
  await page.call("agentAPI.control", { resource: "session", action: "stop", params: { id: items[0].sessionId } });
  // The status must have left "In progress" before the session is unarchived, or the message below
  // would be sent into a running turn.
  await page.waitFor(`${sessionRow("Garden lights")} [role=img]:not([aria-label="In progress"])`);
  await chooseInMenu(page, "Garden lights", "Unarchive");
  await sendFromComposer(page, "Hoses");
  await untilReads(page, THREAD, "found on “Hoses”");
});

test("a click that was meant for what stood there a moment ago approves no plan and sends no suggestion", async () => {
  const { page } = await launch();
  // However slow this machine is, the click comes in time.
  await page.evaluate(() => void document.documentElement.style.setProperty("--animate-settle", "settle 1000s"));
  for (const [words, button] of [
    ["plan", APPROVE],
    ["compact", `${THREAD} section[aria-label] button`],
  ] as const) {
    await sendInNewSession(page, words);
    // The text is there as soon as the button is drawn. Waiting for more would give up the very
    // moment that the test is about.
    await expect.poll(() => textOf(page, button)).toBeTruthy();
    const { x, y } = await page.evaluate((wanted: string) => {
      const { left, top } = document.querySelector(wanted)?.getBoundingClientRect() ?? new DOMRect();
      // Nine pixels in from the corner, so that the point lies within the button and not on its
      // edge: a button at 1200, 640 is pressed at 1209, 649.
      return { x: left + 9, y: top + 9 };
    }, button);
    // Moving and pressing by position sends the press to whatever lies there at that moment, as a
    // hand that was already on its way would.
    await page.movePointer({ x, y });
    await page.pressPointer();
    await page.releasePointer();
    expect(await textOf(page, button)).toBeTruthy();
  }
});

test("a plan is edited in its tab, outlasts a failed save, and is carried out as edited", async () => {
  const { page } = await launch();
  await sendFromComposer(page, "plan");
  await page.waitFor(APPROVE);
  const { items } = await page.call("agentAPI.chat.getSessionList", {});
  const { detail } = await page.call("agentAPI.chat.getSnapshot", items[0].sessionId);
  const planPath: string = detail.planReview.document.filePath;
  const proposed = readFileSync(planPath, "utf8") + DETAILS;
  // The file is changed before the plan is opened in its tab, so the editor starts from the longer
  // text. `proposed` stays the measure for what the editor writes back.
  writeFileSync(planPath, proposed);
  async function addToStep(step: number, text: string) {
    // The click may put the caret anywhere in the step. End takes it behind the last word, so the
    // text is added and doesn't split a sentence.
    await page.click(`${EDITOR} ol > li:nth-child(${step})`);
    await page.press("End");
    await page.type(text);
  }

  await page.click(`${THREAD} button[aria-label^="Open plan"]`);
  await untilReads(page, `${EDITOR} strong`, "重要：");
  expect(await accessibilityFaults(page, SHOWN_PAGE)).toEqual([]);

  // No file can take a folder's place.
  rmSync(planPath);
  mkdirSync(planPath);
  await addToStep(1, " Leave out flasks.");
  // Takes the focus out of the editor, upon which the plan is saved. With a folder in the file's
  // place that save fails.
  await page.click(`${SHOWN_PAGE} header`);
  await untilReads(page, ALERT, "Could not save the plan. Retry before continuing.");
  // A plan whose last edit isn't on disk must not be approved, or the agent would carry out the
  // older text. The edit itself has to stay in the editor through both failures.
  await page.click(APPROVE);
  await untilReads(page, CARD, "Could not submit the plan decision.");
  expect(await textOf(page, EDITOR)).toContain("last autumn. Leave out flasks.");
  // `rmSync` refuses a folder without `recursive`. With the path free again, the button in the
  // alert can repeat the save.
  rmSync(planPath, { recursive: true });
  await page.click(`${ALERT} button`);
  await expect.poll(() => textOf(page, ALERT)).toBeNull();
  // Compares the whole file, so the bold words, the checklist and the table must have come through
  // the editor character for character, with one sentence added.
  expect(readFileSync(planPath, "utf8")).toBe(proposed.replace("last autumn.", "last autumn. Leave out flasks."));

  // Another page comes to the front without taking the focus, as at a link from outside.
  await addToStep(2, " Ask Ben.");
  // `click()` called from a script doesn't move the focus as a real press does, so this save can't
  // come from the editor losing it.
  await page.evaluate(() => document.querySelector<HTMLElement>("[data-nav-item=inbox]")?.click());
  await expect.poll(() => readFileSync(planPath, "utf8")).toContain("reorder. Ask Ben.");
  await page.click(`${THREAD} button[aria-label^="Open plan"]`);

  await addToStep(3, " Start on Monday.");
  // Nothing waits for the third edit to reach the disk. The decision follows at once, and the
  // answer must still contain "Start on Monday.", so the plan has to be saved before it is
  // submitted.
  await pressControl(page, "Retry", CARD);
  await untilReads(page, THREAD, "for one week. Start on Monday.");
  expect(await textOf(page, THREAD)).toContain("last autumn. Leave out flasks.");
  // After the decision the page still shows the last text, but without a text box, so nobody edits
  // a plan that is already being carried out.
  await untilReads(page, `${SHOWN_PAGE} header`, "Read-only");
  await untilReads(page, SHOWN_PAGE, "Start on Monday.");
  expect(await textOf(page, EDITOR)).toBeNull();
});

test("an archived session asks for no decision, and the feedback stands there when it is back", async () => {
  const { page } = await launch();
  await sendFromComposer(page, "plan hoses");
  await page.click(`${CARD} textarea`);
  await page.type("Cheaper flasks");
  await chooseInMenu(page, "Plan hoses", "Archive");
  // A message area must be there before the card is looked for, so that a panel still being drawn
  // doesn't pass for one without a card.
  await page.waitFor(MESSAGE_AREA);
  await expect.poll(() => textOf(page, CARD)).toBeNull();
  await clickOn(page, "Archived");
  await chooseInMenu(page, "Plan hoses", "Unarchive");
  await page.waitFor(APPROVE);
  const feedback = (card: string) => document.querySelector<HTMLTextAreaElement>(`${card} textarea`)?.value;
  // What is typed into a textarea is its `value` and not part of the page's text, so `textOf`
  // wouldn't do here.
  expect(await page.evaluate(feedback, CARD)).toBe("Cheaper flasks");
  await page.click(`${CARD} button[aria-label="Close plan review"]`);
});

test("an approval over forty listings is read in one tab, and its results name the three that failed", async () => {
  const { page } = await launch();
  const tabCount = () => page.evaluate((tabs: string) => document.querySelectorAll(tabs).length, TABS);
  await sendFromComposer(page, "approve listings");
  await pressControl(page, "View in tab", CARD);
  await untilReads(page, SHOWN_PAGE, "SKU-1040");
  // The `s` flag lets the dot run over line breaks, since the prices and "Unit price" may stand on
  // different lines. The price falls by a tenth: 20.90 less 2.09 is 18.81.
  expect(await textOf(page, `${SHOWN_PAGE} [aria-label="Steel flask, white"]`)).toMatch(/20\.90 → 18\.81.*Unit price/s);
  expect(await accessibilityFaults(page, SHOWN_PAGE)).toEqual([]);
  // Counted while the approval's tab is open, as the measure for the end of the test.
  const withApproval = await tabCount();

  await pressControl(page, "Allow", CARD);
  await pressControl(page, "View details", THREAD);
  await untilReads(page, `${SHOWN_PAGE} summary`, "Partially completed · 37/40");
  // Runs in the page and keeps the sections whose badge reads exactly "Failed", each as its
  // heading and its reason. The summary's 37 of 40 leaves three, and the comparison demands just
  // those, in the order of the page.
  const targetsThatFailed = (within: string) =>
    [...document.querySelectorAll(`${within} details section`)]
      .filter((target) => target.querySelector("[data-slot=badge]")?.textContent === "Failed")
      .map((target) => `${target.querySelector("h3")?.textContent}: ${target.querySelector("p")?.textContent}`);
  expect(await page.evaluate(targetsThatFailed, SHOWN_PAGE)).toEqual([
    "Steel flask, blue SKU-1004: The price is below the listing's minimum price.",
    "Lunch box, green SKU-1018: A running deal locks the price.",
    "Door mat, green SKU-1033: The listing is suppressed.",
  ]);
  expect(await accessibilityFaults(page, SHOWN_PAGE)).toEqual([]);

  // The decided approval leads to the tab that its card opened.
  await page.click(`${THREAD} button[aria-label^="Execution"][aria-expanded=false]`);
  await pressControl(page, "View in tab", THREAD);
  await untilReads(page, SHOWN_TAB, "Change the prices of 40 listings");
  // The results added one tab and going back to the approval must add none. If there were 2 tabs
  // with the approval, there are 3 now; a second tab for the same approval would make 4.
  expect(await tabCount()).toBe(withApproval + 1);
});

test("a refused first message waits for the next new session, also when an archived one is shown before a restart", {
  timeout: 200_000,
}, async () => {
  let app = await launch();
  await app.page.resize(1920, 900);
  // Sent over the bridge and not through the composer, which stays free for the message that is to
  // be refused.
  await run(app, chatRequest("compact the lamps"));
  await chooseInMenu(app.page, "compact the lamps", "Archive");
  const table = join(app.home, "库存表.csv");
  writeFileSync(table, "SKU,数量");
  await focusComposer(app.page);
  await app.page.drop(MESSAGE_FIELD, [table]);
  // The dropped file must be listed before the message goes out, or the refused message could be
  // one without its attachment.
  await untilWritten(app, "", ["库存表.csv"]);
  await sendRefused(app, "请核对库存");
  // Leaving the page and coming back must not clear the error of the message that wasn't sent.
  await openPage(app.page, "inbox");
  await openPage(app.page, "home");
  await untilShown(app.page, "The disk is full");

  await clickOn(app.page, "Archived");
  // Puts the archived session in front before the restart. The refused message belongs to no
  // session yet, so it must not be lost or tied to the one that happens to be shown.
  await app.page.click(sessionRow("compact the lamps"));
  await untilShown(app.page, "This session is archived.");
  // The restart returns another application, so `app` is replaced and the old page must not be
  // used any further.
  app = await app.restart();
  await app.page.waitFor(MESSAGE_FIELD);
  await app.page.resize(1920, 900);
  await untilWritten(app, "请核对库存", ["库存表.csv"]);
  // Without a text this sends what the composer already holds, here the words and the table that
  // outlasted the restart.
  await sendFromComposer(app.page);
  await untilReads(app.page, THREAD, "found on “请核对库存”");
});

test("a refused message is back in the composer once a plan has been decided on", async () => {
  const app = await launch();
  const { page } = app;
  const { sessionId } = await run(app, chatRequest("compact the hoses"));
  await page.click(sessionRow("compact the hoses"));
  await untilShown(page, "can go on.");
  await sendRefused(app, "And the margin?");
  // Goes to the same session over the bridge while the refused words are still unsent, so the
  // plan's card comes between the user and their message.
  await run(app, chatRequest("prepare the sale", { sessionId, requestedMode: "plan" }));
  await page.click(`${CARD} [data-slot=option]:enabled`);
  await untilShown(page, "Yes, implement this plan");
  await untilWritten(app, "And the margin?");
});

test("words that were just typed into a plan outlast a company switch and a quit, and stay in their company", async () => {
  const app = await launch();
  const { page } = app;
  async function typeIntoPlan(text: string): Promise<string> {
    await sendFromComposer(page, "plan");
    // As the turn ends, its answer is drawn in another place, and a press in that moment is lost.
    await page.waitFor(APPROVE);
    await page.click(`${THREAD} button[aria-label^="Open plan"]`);
    await page.click(`${EDITOR} ol > li:nth-child(1)`);
    await page.press("End");
    await page.type(text);
    const { items } = await page.call("agentAPI.chat.getSessionList", {});
    return items[0].sessionId;
  }
  // A plan lies under its company and its session, so the same session id leads to a different
  // path in each company.
  const planIn = (company: string, sessionId: string) =>
    join(app.paths.korvaneHome, "accounts/a1/companies", company, "sessions", sessionId, "plan.md");

  const atAcme = await typeIntoPlan(" Ask Ben.");
  // Follows the typing at once, with no wait for a save, so the switch itself mustn't lose the
  // last words. The quit below puts the same demand on the second plan.
  await page.call("authAPI.switchCompany", { companyId: "c2" });
  await page.waitFor(MESSAGE_FIELD);
  const atBeta = await typeIntoPlan(" Ask Eve.");
  await app.quit();
  // Read only after the application has quit, when nothing is left running that could still write
  // the words.
  expect(readFileSync(planIn("c1", atAcme), "utf8")).toContain("Ask Ben.");
  expect(readFileSync(planIn("c2", atBeta), "utf8")).toContain("Ask Eve.");
  // The first company's session must not turn up in the second one's folder, as it would if a late
  // save went to whichever company is current.
  expect(existsSync(planIn("c2", atAcme))).toBe(false);
});
