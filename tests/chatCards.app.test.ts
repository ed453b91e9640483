/*
 * Drives a window through the cards on which a turn waits for the user, and through renaming and
 * archiving a session. Each test gets its page from the shared launch, sends a word that steers
 * the agent, and waits for a text or the focus on screen before the next key or click. Those waits
 * carry the order: a key goes to whatever has the focus, so one that comes too soon reaches the
 * wrong control. Where the screen tells too little, a test asks the agent for its session list and
 * a snapshot.
 */
import type { TestPage } from "@korvane/shell/testing";
import { expect, test } from "vitest";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { orderFault } from "./chatInWindow.ts";
import { ASSISTANT, MESSAGE_FIELD, sendFromComposer } from "./composerInWindow.ts";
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

/**
 * Put after a session's row this tells whether that session waits, and after `nav` whether any
 * session in there does.
 */
const PENNANT = '[aria-label="Waiting for you"] svg';
const HEADER = `${ASSISTANT} header`;

/** Presses Tab until the control of that name has the focus, and then the key. */
async function byKeys(page: TestPage, name: string, key = "Enter"): Promise<void> {
  // Ten presses bound the search, so a control that the keyboard can't reach fails with its name
  // instead of going round until the test times out.
  for (let stop = 0; stop < 10; stop++) {
    await page.press("Tab");
    if ((await focusedName(page)).includes(name)) return page.press(key);
  }
  throw new Error(`Tab doesn't lead to "${name}"`);
}

/**
 * The card itself must have the focus, not a control in it, so that the next Tab sets out from the
 * card.
 */
async function untilCardHasFocus(page: TestPage, heading: string): Promise<void> {
  await untilReads(page, `${CARD}:focus h3`, heading);
}

async function expectCardWhole(page: TestPage): Promise<void> {
  // Runs inside the page, where this module's constants don't exist, so the selector comes in as
  // an argument. Wait for the card before this check: without one there are no controls to
  // measure, and the answer is false.
  const sticksOut = (selector: string) => {
    const edge = document.querySelector(selector)?.getBoundingClientRect();
    return [...document.querySelectorAll(`${selector} :is(button, input)`)].some((control) => {
      const { left, right, bottom } = control.getBoundingClientRect();
      return !edge || left < edge.left || right > edge.right || bottom > innerHeight;
    });
  };
  expect(await page.evaluate(sticksOut, CARD)).toBe(false);
  expect(await accessibilityFaults(page, CARD)).toEqual([]);
}

/**
 * Text goes to whatever has the focus, hence the wait for the field. It returns once Enter is
 * pressed, so the caller has to wait for the new name or for the refusal.
 */
async function rename(page: TestPage, title: string, newTitle: string): Promise<void> {
  await chooseInMenu(page, title, "Rename");
  await page.waitFor('input[aria-label="Rename"]:focus');
  await page.type(newTitle);
  await page.press("Enter");
}

const launch = shareKorvane({ signIn: true, env: { KORVANE_AGENT_SPEED: "0.3" } }, launchWithPanel);

test("whatever waits flies its pennant, questions are answered by keys alone, and approvals do what was chosen", async () => {
  const { page } = await launch();
  await sendFromComposer(page, "plan");
  await untilCardHasFocus(page, "Implement this plan?");
  await expectCardWhole(page);
  await sendInNewSession(page, "approve");
  await untilCardHasFocus(page, "Steel flasks");
  await sendInNewSession(page, "ask");
  await untilCardHasFocus(page, "Which period");
  // Three sessions wait by now. "ask" is the one in front, so the pennant is looked for on the two
  // rows that aren't current.
  for (const title of ["plan", "approve"]) await page.waitFor(`${sessionRow(title)}:not([aria-current]) ${PENNANT}`);

  await byKeys(page, "Last 7 days");
  await untilCardHasFocus(page, "Which figures");
  await byKeys(page, "Stock", "Space");
  await byKeys(page, "Confirm");
  await untilCardHasFocus(page, "anything else");
  await byKeys(page, "Previous");
  // Going back must not lose the tick on "Stock". Adding "Sales" then makes two figures, which the
  // thread lists as "Sales, Stock" although "Stock" was ticked first.
  await untilReads(page, `${CARD} [aria-checked=true]`, "Stock");
  await byKeys(page, "Sales", "Space");
  await page.press("Control+Enter");
  await untilCardHasFocus(page, "anything else");
  await byKeys(page, "Custom");
  await page.type("Only the US store");
  await expectCardWhole(page);
  await page.press("Control+Enter");
  await untilReads(page, THREAD, "know? Only the US store");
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
  // An array in `toMatchObject` must match in length and order, so there are exactly two
  // approvals: the first rejected and never carried out, the second allowed and done. That is the
  // "1 of 2" in the answer.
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
  // The other two sessions have been dealt with, so once this review is closed no pennant may be
  // left in the navigation.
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
  // Ordered only after the first rename shows in the header, so that the fault meets the second
  // one.
  await orderFault(app, { chat: "chat-session-title-update", error });
  await rename(page, "Garden lights", "Refused");
  await untilShown(page, "Could not rename the session.");
  await page.waitFor(sessionRow("Garden lights"));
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
  // Wait for the row to leave "In progress". Otherwise the session could be unarchived while its
  // answer is still running, which isn't the case under test.
  await page.waitFor(`${sessionRow("Garden lights")} [role=img]:not([aria-label="In progress"])`);
  await chooseInMenu(page, "Garden lights", "Unarchive");
  await sendFromComposer(page, "Hoses");
  await untilReads(page, THREAD, "found on “Hoses”");
});
