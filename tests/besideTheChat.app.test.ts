/*
 * Plays a person at work in the window and checks where clicks and keys end up: in the inbox, in
 * controls beside a half-written message, at the ways into a chat, and under a double click. Most
 * steps act through the page as a user would, then poll either the screen or the agent's own state
 * until it fits, since both settle some time after the click. The tests share what they get from
 * one launcher, and data of one can still be there in the next, which is why the last one changes
 * to another account. Within a test, steps build on the page, panel or session the step before
 * left open.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { chatRequest } from "@korvane/agent-core/testing";
import { checked, nonNegativeInteger, openRecord } from "@korvane/protocol";
import type { TestPage } from "@korvane/shell/testing";
import { expect, test } from "vitest";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { connect, orderFault, run, snapshot } from "./chatInWindow.ts";
import { ASSISTANT, clearComposer, composerContent, MESSAGE_FIELD } from "./composerInWindow.ts";
import { expectEverybodyOn, WANG } from "./expectEverybodyOn.ts";
import { HOME, HOME_FIELD } from "./homeInWindow.ts";
import { openPage } from "./navigationInWindow.ts";
import { clickOn, screenText, untilGone, untilShown } from "./onScreen.ts";
import { CARD, chooseInMenu, launchWithPanel, sessionRow, THREAD, untilReads } from "./panelInWindow.ts";
import { shareKorvane } from "./shareKorvane.ts";
import { pressControl } from "./threadInWindow.ts";

const LIST = "[data-slot=inbox-list]";
const AUTHORIZATION = `${ASSISTANT} [aria-description="Request approval"]`;
const COPY_REPLY = `${THREAD} [aria-label=Dislike] ~ [aria-label=Copy]`;
const TASK_MENU = 'article[data-task]:first-of-type button[aria-label="More actions"]';

const launch = shareKorvane({ signIn: true, env: { KORVANE_AGENT_SPEED: "0" } }, launchWithPanel);

test("what waits in other sessions is answered, put off, ignored and analyzed from the inbox", {
  timeout: 180_000,
}, async () => {
  const app = await connect(await launch());
  const { page } = app;
  const begin = async (input: string) => (await run(app, chatRequest(input))).sessionId;
  const statusOf = async (sessionId: string) => (await snapshot(app, sessionId)).detail.status;
  // Status and text are joined into one string, so a single pattern such as /^pending .*Your
  // answer/ can check both. The selector is passed in because the function runs in the page, where
  // the test's constants don't exist.
  const rows = () =>
    page.evaluate(
      (list: string) =>
        [...document.querySelectorAll<HTMLElement>(`${list} li`)].map(
          ({ dataset, textContent }) => `${dataset.status} ${textContent}`,
        ),
      LIST,
    );
  /** The first row that holds the text. */
  async function row(text: string): Promise<string> {
    await expect.poll(async () => (await rows()).join()).toContain(text);
    // findIndex counts from 0 and nth-child from 1, so a row found at index 2 becomes
    // li:nth-child(3). The selector names a place, not a message: use it at once, before the list
    // changes.
    return `${LIST} li:nth-child(${(await rows()).findIndex((it) => it.includes(text)) + 1})`;
  }

  await page.pointOf("[data-nav-item=inbox]");
  await page.resize(1440, 900);
  const [asking, ignored] = [await begin("ask first"), await begin("approve second")];
  for (const input of ["fail third", "alert fourth"]) await begin(input);
  await expect
    .poll(() => page.evaluate(() => document.querySelector("[data-nav-item=inbox]")?.textContent))
    .toContain("5");

  // The tray reads the list too, so more readings are refused than the page makes; the rest are used up below.
  for (let count = 0; count < 20; count++)
    await orderFault(app, { control: "inbox.list", error: { code: "INTERNAL_ERROR", message: "No" } });
  await openPage(page, "inbox");
  await untilShown(page, "The inbox couldn't be loaded");
  // A list that couldn't be read mustn't look like an empty one.
  expect(await screenText(page)).not.toContain("No messages");
  // Every call here uses up one of the ordered errors. Once a call succeeds none is left, and
  // Retry below gets a real answer.
  await expect
    .poll(() => page.call("agentAPI.control", { resource: "inbox", action: "list", params: {} }))
    .toMatchObject({ ok: true });
  await clickOn(page, "Retry");
  await expect.poll(rows).toHaveLength(5);
  expect(await accessibilityFaults(page, '[aria-label="Workspace"]')).toEqual([]);

  // Putting a message off changes its status to pending but keeps it in the list.
  await page.click(`${await row("Your answer is needed")} [aria-label="Handle later"]`);
  await expect.poll(rows).toContainEqual(expect.stringMatching(/^pending .*Your answer is needed/));

  await page.click(`${await row("Your approval is needed")} [role=checkbox]`);
  await clickOn(page, "Ignore");
  await untilShown(page, "1 message is waiting for your intervention");
  // Ignoring a session that still waits for approval would interrupt it, so nothing may happen to
  // it before the confirmation.
  expect(await statusOf(ignored)).toBe("waiting");
  await clickOn(page, "Confirm");
  await expect.poll(() => statusOf(ignored)).toBe("interrupted");
  await expect.poll(rows).toHaveLength(4);

  await begin("fail fifth");
  await untilShown(page, "1 new message");
  // A message that arrives while the list is open is announced but not inserted, so rows don't
  // move under the reader. The list stays at 4 until the notice is clicked, then grows to 5.
  expect(await rows()).toHaveLength(4);
  await clickOn(page, "1 new message");
  await expect.poll(rows).toHaveLength(5);

  // The button that follows the row's text leads to the question's card, where skipping it lets
  // the session complete.
  await page.click(`${await row("Your answer is needed")} p + div > button`);
  await page.click(`${CARD} button[aria-label^="Skip"]`);
  await expect.poll(() => statusOf(asking)).toBe("completed");
  await untilGone(page, "Your answer is needed");

  await page.click(`${await row("Analyze")} p + div > button`);
  await expect.poll(async () => (await composerContent(page)).text).toMatch(/^Please continue analyzing this anomaly/);

  await clickOn(page, "All");
  await page.click('input[placeholder="Search messages"]');
  await page.type("SECOND");
  // The input was "approve second", so the search has to disregard case. Comparing with a list of
  // one pattern also demands that no other row is left. The ignored message turns up here as
  // processed.
  await expect.poll(rows).toEqual([expect.stringMatching(/^processed .*Your approval is needed/)]);
  await page.click('[role=combobox][aria-label="Time"]');
  // The last choice, a custom time, has to open a dialog of its own.
  await page.click("[role=option]:last-child");
  await page.waitFor('[role=dialog][aria-label="Custom"]');
});

/** With keys, one after the other: an input method would find the last field by itself. */
async function typeOn(page: TestPage, text: string): Promise<void> {
  for (const key of text) await page.press(key === " " ? "Space" : key);
}

test("half a message outlives what is done beside it, and whoever uses a control of the chat writes on", async () => {
  const app = await connect(await launch());
  const { page } = app;
  await page.resize(1920, 900);
  // The id is kept because a question is sent into this very session further down, while a message
  // is half written.
  const { sessionId: lamps } = await run(app, chatRequest("compact lamps"));
  for (const name of ["hoses", "pumps"]) await run(app, chatRequest(`compact ${name}`));
  // Midnight on 29 February in the usual cron fields, so the schedule itself can start a run
  // during the test on that day alone.
  const task = "cron 0 0 29 2 * compact";
  await run(app, chatRequest(task));
  // Each new row moves those below it, and a click meanwhile opens another session.
  await page.waitFor(sessionRow(task));
  const openMenu = async () => {
    await page.click(AUTHORIZATION);
    // An open menu isn't enough: it must have a highlighted item or the focus, or the keys pressed
    // next could go elsewhere.
    await page.waitFor("[role=menuitem][data-highlighted], [role=menu]:focus-within");
  };
  const untilNoDialog = () =>
    expect.poll(() => page.evaluate(() => document.querySelector("[role=alertdialog], [role=dialog]"))).toBeNull();
  await page.click(sessionRow("compact lamps"));
  await page.waitFor(MESSAGE_FIELD);

  // What somebody may do between the two halves of a message, run by the loop below in the order
  // written. Several entries rely on earlier ones: the look at a task opens the panel that Escape
  // closes later, and the task is deleted last because others still need it. The names serve as
  // messages when a check fails.
  const besideTheMessage: Record<string, () => Promise<unknown>> = {
    "a look at a menu": openMenu,
    "a look at the models": () => page.click(`${ASSISTANT} [aria-label="Select model"]`),
    "a look at the attachments": () => page.click(`${ASSISTANT} [aria-label="Add attachment"]`),
    "a look at the folder": () => clickOn(page, "Workspace folder"),
    "a look at the computer": () => page.click(`${ASSISTANT} [aria-label="Choose where this chat runs"]`),
    "a copy, with the button's tooltip open": async () => {
      // The pointer rests on the button first, so that the click comes while the tooltip is open.
      await page.movePointer(COPY_REPLY);
      await page.waitFor("[role=tooltip]");
      await page.click(COPY_REPLY);
    },
    "a choice": async () => {
      await openMenu();
      await page.click("[role=menuitem]:first-child");
    },
    "a choice by keys": async () => {
      await openMenu();
      for (const key of ["ArrowDown", "ArrowUp", "Enter"]) await page.press(key);
    },
    "the open session": () => page.click(sessionRow("compact lamps")),
    "a new name that the agent's end interrupts": async () => {
      await chooseInMenu(page, "compact lamps", "Rename");
      await page.waitFor('input[aria-label="Rename"]:focus');
      // Marks the navigation that is there now. Once one without the mark appears, it has been
      // built anew after the agent's end.
      await page.evaluate(() => document.querySelector("[data-slot=navigation-rail]")?.setAttribute("data-old", ""));
      process.kill((await page.call("agentAPI.getContextState")).pid, "SIGKILL");
      await page.waitFor("[data-slot=navigation-rail]:not([data-old])");
      await typeOn(page, " and hoses");
      // The name field had the focus when the agent was killed. Keys typed after that must not
      // slip into the message, which still reads "Half".
      await expect.poll(() => composerContent(page)).toMatchObject({ text: "Half" });
      await page.click(sessionRow("compact lamps"));
    },
    "a session that is archived": () => chooseInMenu(page, "compact hoses", "Archive"),
    "a session that is deleted": async () => {
      await chooseInMenu(page, "compact pumps", "Delete");
      await clickOn(page, "Delete");
      // A dialog that is still closing could catch the keys that the loop types next.
      await untilNoDialog();
    },
    "a choice in a filter": async () => {
      await openPage(page, "inbox");
      await clickOn(page, "All");
      await page.click(MESSAGE_FIELD);
      // The click puts the caret where it lands, perhaps inside "Half", so End moves it behind the
      // text. The focus is thus in the message right before the filter is used.
      await page.press("End");
      await page.click('[role=combobox][aria-label="Type"]');
      await page.click("[role=option]:last-child");
    },
    // On Linux, the middle button also pastes what was selected last.
    "a tab that is closed with the middle button": async () => {
      await openPage(page, "schedule");
      await page.click('[data-slot=tab-bar] [role=tab][aria-selected="true"]', "middle");
    },
    "a task that is switched off": async () => {
      await openPage(page, "schedule");
      await clickOn(page, "Tasks");
      await page.click(MESSAGE_FIELD);
      await page.press("End");
      await page.click("article[data-task]:first-of-type [role=switch]");
    },
    "a look at a task": () => page.click("article[data-task]:first-of-type p"),
    "a task that is run": async () => {
      await page.click(TASK_MENU);
      await clickOn(page, "Run now");
    },
    "the task's details, which Escape closes only in front": async () => {
      // Pressed on another page, Escape must leave the task's panel alone: it is still open on
      // return, and closes when Escape is pressed there.
      await openPage(page, "inbox");
      await page.press("Escape");
      await openPage(page, "schedule");
      await page.waitFor("[data-slot=task-panel]:not([inert])");
      await page.press("Escape");
      await page.waitFor("[data-slot=task-panel][inert]");
    },
    "a category of the App Store": async () => {
      await openPage(page, "appstore");
      await clickOn(page, "ERP");
    },
    "the words beside a checkbox": async () => {
      await openPage(page, "analysis");
      await clickOn(page, "Template center");
      await page.click("[data-template] [role=checkbox]");
      // This clicks the label, not the box, because words beside a checkbox could take the focus
      // in a way of their own.
      await page.click("[data-slot=analysis-page] label:has([id$=__label])");
    },
    "a task that is deleted": async () => {
      await openPage(page, "schedule");
      await clickOn(page, "Tasks");
      await page.click(MESSAGE_FIELD);
      await page.press("End");
      // The first "Delete scheduled task" is in the menu; the "Delete" after it confirms.
      await page.click(TASK_MENU);
      await clickOn(page, "Delete scheduled task");
      await clickOn(page, "Delete");
      await untilNoDialog();
    },
  };
  // Each step starts with "Half" in an otherwise empty message, and " now" is typed without
  // clicking the field again. The text becomes "Half now" only if the focus is back in the message
  // with the caret at its end.
  for (const [what, step] of Object.entries(besideTheMessage)) {
    await clearComposer(page);
    await page.type("Half");
    await step();
    await typeOn(page, " now");
    await expect.poll(() => composerContent(page), { message: what }).toMatchObject({ text: "Half now" });
  }
  // Whoever doesn't look up when a question comes goes on in the message, in view, and answers nothing by Enter.
  await page.click(sessionRow("compact lamps"));
  await clearComposer(page);
  await page.type("Half");
  // Asks within the open session, so the card appears while the message is being written.
  await run(app, chatRequest("ask", { sessionId: lamps }));
  await page.waitFor(CARD);
  await typeOn(page, " now");
  await page.press("Enter");
  expect(await composerContent(page)).toMatchObject({ text: "Half now" });
  // Even an emptied message keeps the keys; the card gets them once its own field is chosen.
  await clearComposer(page);
  await typeOn(page, "Or now");
  expect(await composerContent(page)).toMatchObject({ text: "Or now" });
  await pressControl(page, "Custom", CARD);
  await page.waitFor(`${CARD} textarea:focus`);
  await typeOn(page, "By ");
  // Back from another session, half an answer goes on at its end.
  await page.click(sessionRow(task));
  await page.waitFor(`${MESSAGE_FIELD}:focus`);
  await page.click(sessionRow("compact lamps"));
  await page.waitFor(`${CARD} textarea:focus`);
  await typeOn(page, "May");
  // "By " was typed before the change of session and "May" after it. With the caret at the start,
  // this would read "MayBy ".
  expect(await page.evaluate(() => (document.activeElement as HTMLTextAreaElement).value)).toBe("By May");
  // The second half of a double click in the list of recent sessions, which has closed, lands on what lies beneath.
  await page.click(sessionRow(task));
  await untilReads(page, `${ASSISTANT} header`, "29 2 *");
  await page.evaluate((button: string) => {
    // A browser gives the second click of a double click a detail of 2. Sending the event straight
    // to the button leaves out the first click, so the open session has to stay as it is.
    const click = new MouseEvent("click", { detail: 2, bubbles: true, cancelable: true });
    document.querySelector(button)?.dispatchEvent(click);
  }, `${ASSISTANT} header [aria-label="New session"]`);
  await untilReads(page, `${ASSISTANT} header`, "29 2 *");

  // A button elsewhere that leads to the chat. It moves once the suggestions above it have come.
  await untilShown(page, "Keep an eye on ad spend");
  await clickOn(page, "Create via chat");
  await page.waitFor(`${MESSAGE_FIELD}:focus`);
}, 240_000);

test("whoever chooses a chat or begins one writes there, and a card's shortcut also works from elsewhere", async () => {
  const app = await connect(await launch());
  const { page } = app;
  await page.resize(1440, 900);
  await run(app, chatRequest("compact reels"));
  await openPage(page, "home");
  // Different ways to a chat, all of which must end with the focus in its message field.
  const ways: Record<string, () => Promise<void>> = {
    "a new chat, while it is still empty": () => page.click(`${ASSISTANT} header [aria-label="New session"]`),
    "the closed chat's round button": async () => {
      await page.click(`${ASSISTANT} header [aria-label="Close chat"]`);
      await page.click('[aria-label="Expand assistant"]');
    },
    "an earlier chat": async () => {
      await page.click(`${ASSISTANT} header [aria-label="Chat history"]`);
      await page.click("[data-slot=popover-content] section button");
    },
  };
  for (const [way, lead] of Object.entries(ways)) {
    // Starting in the field of the home page makes sure that the focus was moved by the way under
    // test and isn't left over from the last one.
    await page.click(HOME_FIELD);
    await lead();
    await page.waitFor(`${MESSAGE_FIELD}:focus`);
    await typeOn(page, "on");
    await expect.poll(() => composerContent(page), { message: way }).toMatchObject({ text: "on" });
    await clearComposer(page);
  }

  await page.click(HOME_FIELD);
  await page.type("ask");
  // Enter might come too early for a text just typed, so wait until it can be sent.
  await page.waitFor(`${HOME} button[aria-label=Send]:enabled`);
  await page.press("Enter");
  await page.click(`${CARD} [data-slot=option]`);
  await page.click(`${CARD} [role=checkbox]`);
  await page.click(HOME_FIELD);
  await page.type("Half");
  // The focus is in the home page's field, which holds text of its own, yet the shortcut has to
  // take the card to its next question.
  await page.press("Control+Enter");
  await untilReads(page, CARD, "Which figures matter to you?");
  await page.press("Control+a");
  await page.press("Backspace");
  // The same once more from an emptied field, so the shortcut depends neither on text nor on its
  // absence.
  await page.press("Control+Enter");
  await untilReads(page, CARD, "Is there anything else I should know?");
});

const PAGE = "[data-slot=schedule-page]";
const EDITOR = "[data-slot=dialog-popup]";

/** How long people take between the two clicks of a double click. */
const BETWEEN_MS = 120;

test("whatever is clicked twice, as many people click everything, happens once", async () => {
  const app = await launch();
  const { page } = app;
  // Somebody who has no tasks yet, while Ann has those of the test before.
  await page.call("authAPI.logout");
  await app.signIn({ account: "a2" });
  await expectEverybodyOn(app, WANG);
  await connect(app);
  await page.resize(1525, 800);
  // Takes the total that the agent reports, not the length of the list that comes with it.
  const count = async (resource: string, params = {}) => {
    const answer = await page.call("agentAPI.control", { resource, action: "list", params });
    return checked(openRecord({ data: openRecord({ total: nonNegativeInteger }) }), answer).data.total;
  };
  const counts = async () => ({ sessions: await count("session"), tasks: await count("cronTask") });

  /** Clicks again where the pointer is, whatever lies there by now, and waits for what a second wish would bring. */
  async function twice(click: Promise<void>, pause = BETWEEN_MS): Promise<void> {
    // The caller has already started the click; waiting for it makes the pause count from its end.
    // The second press aims at no element, so it hits whatever has moved under the pointer.
    await click;
    await sleep(pause);
    await page.pressPointer();
    await page.releasePointer();
  }
  async function expectMore(before: Awaited<ReturnType<typeof counts>>, sessions: number, tasks: number) {
    const after = { sessions: before.sessions + sessions, tasks: before.tasks + tasks };
    // Reaching the number isn't proof, since a second session may follow a moment later. With 4
    // sessions before and 1 expected, the count must get to 5 and still be 5 after 1.5 seconds.
    // Negative numbers stand for what was removed.
    await expect.poll(counts).toEqual(after);
    await sleep(1500);
    expect(await counts()).toEqual(after);
  }

  const waiting: string[] = [];
  // Begun one after the other, so the order of the ids is the order of age, on which the statuses
  // checked below depend.
  for (const input of ["one", "two", "three", "four"])
    waiting.push((await run(app, chatRequest(`approve ${input}`))).sessionId);
  const statuses = () => Promise.all(waiting.map(async (id) => (await snapshot(app, id)).detail.status));
  await openPage(page, "inbox");
  await page.waitFor("[data-slot=inbox-list] li:nth-child(4)");
  // The next message slides under the pointer, sooner or later.
  for (const pause of [BETWEEN_MS, 2 * BETWEEN_MS]) {
    // The pointer stays on the first row's button while the row below moves up, so the second
    // press may land on the Ignore button of another message.
    await twice(page.click("[data-slot=inbox-list] li:first-child [aria-label=Ignore]"), pause);
    await sleep(1000);
  }
  // Two rounds of two clicks must ignore two messages, not four. They are the ones begun last, as
  // the newest stand at the top of the inbox.
  expect(await statuses()).toEqual(["waiting", "waiting", "interrupted", "interrupted"]);

  await openPage(page, "schedule");
  // Counted anew before every action, so one step's result doesn't enter into the next one's sum.
  let before = await counts();
  await twice(pressControl(page, "Collect new reviews every day", PAGE));
  await expectMore(before, 1, 1);

  before = await counts();
  await twice(clickOn(page, "Create via chat"));
  await expectMore(before, 1, 1);

  before = await counts();
  await page.click(`${PAGE} header button[aria-label="More actions"]`);
  await clickOn(page, "Create manually");
  // The typing goes to whatever has the focus, so the dialog's first field must have it before the
  // name is typed.
  await page.waitFor(`${EDITOR} input:focus`);
  await page.type("Greeting");
  await page.click(`${EDITOR} [role=textbox][contenteditable]`);
  await page.type("hello");
  await twice(clickOn(page, "Save"));
  await untilShown(page, "Greeting");
  // A task saved by hand adds no session, unlike the two made through the chat above.
  await expectMore(before, 0, 1);

  await clickOn(page, "Tasks");
  const menuOf = 'article[data-task]:first-of-type button[aria-label="More actions"]';
  await page.click(menuOf);
  before = await counts();
  await twice(clickOn(page, "Run now"));
  // A run opens one session and leaves the number of tasks alone.
  await expectMore(before, 1, 0);
  before = await counts();
  await page.click(menuOf);
  await clickOn(page, "Delete scheduled task");
  await twice(clickOn(page, "Delete"));
  // The task goes once, and the second click mustn't delete the next one or begin anything.
  await expectMore(before, 0, -1);

  await openPage(page, "skills");
  before = await counts();
  await twice(clickOn(page, "New skill"));
  await expectMore(before, 1, 0);

  await page.click('[data-skill="weekly-review"] button[aria-label="Skill Weekly Review"]');
  await page.click('[data-skill-detail="weekly-review"] button[aria-label^="Open actions"]');
  // The skill's menu is opened before counting, so the difference covers the double click alone.
  before = await counts();
  await twice(clickOn(page, "Edit in chat"));
  await expectMore(before, 1, 0);
}, 240_000);
