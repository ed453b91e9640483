import { chatRequest } from "@korvane/agent-core/testing";
import { makeBoardReference } from "@korvane/protocol/testing";
import type { TestPage } from "@korvane/shell/testing";
import { beforeAll, expect, test, vi } from "vitest";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { connect, orderFault, patiently, run } from "./chatInWindow.ts";
import { ASSISTANT, composerContent, focusComposer, MESSAGE_FIELD, sendFromComposer } from "./composerInWindow.ts";
import { clickOn, untilGone, untilShown } from "./onScreen.ts";
import {
  CARD,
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
import { buildWithStandIns } from "./stand-ins/buildWithStandIns.ts";
import { pressControl } from "./threadInWindow.ts";

/**
 * Matches only once the card takes a decision, so waiting for it also waits for the plan to be
 * ready.
 */
const APPROVE = `${CARD} [data-slot=option]:enabled`;
const error = { code: "STORE_BUSY", message: "The store is busy" };
let mainScript: string;
/**
 * The script's path is read when a test launches, not here, where it is still undefined: beforeAll
 * sets it later.
 */
const launch = shareKorvane({ signIn: true }, (options) => launchWithPanel({ ...options, mainScript }));

// Vitest calls the returned function after the last test, which removes the build.
beforeAll(async () => {
  const build = await buildWithStandIns("besideTheChat.fixture.tsx");
  mainScript = build.mainScript;
  return build.remove;
});

/** As a page does that has a wish of the user's. A failure is noted on the document. */
function queue(page: TestPage, value: string, where: { newSession?: boolean; sessionId?: string }) {
  // Runs inside the window, where nothing from this module can be reached. That is why the text
  // and the target are handed over as arguments.
  const send = (text: string, target: typeof where) =>
    window.besideTheChat.openChat({
      ...target,
      dispatch: "send",
      content: [{ type: "text", value: text }],
      // The callback can't be passed out of the window, so the test waits for this attribute. It
      // is toggled: a second failure in the same document would take it away again.
      onSendFailed: () => document.body.toggleAttribute("data-send-failed"),
    });
  return page.evaluate(send, value, where);
}

async function sessionIds(page: TestPage): Promise<string[]> {
  const { items } = await page.call("agentAPI.chat.getSessionList", {});
  return items.map(({ sessionId }: { sessionId: string }) => sessionId);
}

/** What the agent has stored as the user's, in the newest session. */
async function storedWishes(page: TestPage): Promise<string[]> {
  // The list begins with the newest session. Agent messages are left out, so the result is what
  // was really sent, in order and with any duplicates.
  const [sessionId] = await sessionIds(page);
  const { messages } = await page.call("agentAPI.chat.getSnapshot", sessionId);
  return messages.flatMap(({ role, parts }: { role: string; parts: { text: string }[] }) =>
    role === "user" ? parts.map(({ text }) => text) : [],
  );
}

test("what another page queues is sent once, also without frames; what can't be sent lands in the composer", async () => {
  const { page } = await launch();
  // The chat starts out closed, so the queued message has to open it as well.
  await page.click(`${ASSISTANT} button[aria-label="Close chat"]`);
  await page.waitFor(`${ASSISTANT}[inert]`);
  await queue(page, "Restock", { newSession: true });
  await untilReads(page, THREAD, "found on “Restock”");
  // It was closed with the chat, and other tests choose from it.
  await page.click(`${ASSISTANT} button[aria-label="Session list"]`);
  // The ids of the earlier sessions are kept for the count at the end.
  const [sessionId, ...earlier] = await sessionIds(page);

  // A suggestion goes out alone, and what was being written stays.
  await focusComposer(page);
  await page.type("half a thought");
  // An empty offer gives false, which keeps the wait going. Otherwise the answer itself is
  // returned.
  const { recommendations } = await vi.waitUntil(async () => {
    const offered = await page.call("agentAPI.chat.getSessionRecommendation", sessionId);
    return offered.recommendations.length > 0 && offered;
  }, patiently);
  const [{ prompt }] = recommendations;
  await clickOn(page, prompt);
  await expect.poll(() => storedWishes(page)).toEqual(["Restock", prompt]);
  // Sending the suggestion must neither take the draft along nor clear it.
  expect((await composerContent(page)).text).toBe("half a thought");
  // Send is enabled again when the turn is over, and only then can the next message be queued.
  await page.waitFor(`${ASSISTANT} button[aria-label="Send"]:enabled`);

  // The agent answers this with a question. While its card is open the session takes no other
  // message, which the next step relies on.
  await queue(page, "ask", { sessionId });
  await untilReads(page, CARD, "Which period");
  await queue(page, "Too early", { sessionId });
  await page.waitFor("body[data-send-failed]");
  await page.click(`${CARD} button[aria-label="Skip all questions"]`);
  await untilReads(page, MESSAGE_FIELD, "Too early");
  // The refused text goes in front of the draft, and neither replaces the other.
  expect(await textOf(page, MESSAGE_FIELD)).toMatch(/^Too early\s+half a thought$/);
  // "Too early" must not be among them: it was given back, not sent.
  expect(await storedWishes(page)).toEqual(["Restock", prompt, "ask"]);

  const handOver = (card: ReturnType<typeof makeBoardReference>) => window.besideTheChat.openBiCardInCurrentChat(card);
  expect(await page.evaluate(handOver, makeBoardReference({ title: "Daily sales" }))).toBe(true);
  await untilReads(page, MESSAGE_FIELD, "Daily sales");

  // A minimized window gets no frames.
  await page.evaluate(() => void Object.assign(window, { requestAnimationFrame: () => 0 }));
  await queue(page, "Unseen", { newSession: true });
  // The stub never calls back, so a send that waits for a frame would never happen. Exactly one
  // entry also rules out a second send.
  await expect.poll(() => storedWishes(page)).toEqual(["Unseen"]);
  // Two more than at the start, from "Restock" and "Unseen". The suggestion and "ask" went to a
  // session that was there already.
  expect(await sessionIds(page)).toHaveLength(earlier.length + 2);
});

test("a refused decision says so, and Retry carries the plan out as it was edited", async () => {
  const app = await launch();
  const { page } = app;
  await page.click(`${ASSISTANT} button[aria-label="Add attachment"]`);
  await clickOn(page, "Plan mode\nPlan first, then execute");
  await sendFromComposer(page, "The autumn sale");
  await page.click(`${CARD} textarea`);
  await page.type("Add a newsletter");
  await page.press("Enter");
  await page.waitFor(APPROVE);
  await page.click(`${THREAD} button[aria-label^="Open plan"][aria-label$="Editable"]`);
  await untilReads(page, SHOWN_TAB, "Prepare the autumn sale");

  // The click puts the cursor in the heading and End moves it to the end, so the title becomes
  // "Prepare the autumn sale early".
  await page.click('[aria-label="Plan markdown"] h1');
  await page.press("End");
  await page.type(" early");
  // Has to be in place before the approval, which is the call it makes fail.
  await orderFault(app, { chat: "chat-plan-review-resolve", error });
  await page.click(APPROVE);
  await untilReads(page, CARD, "Could not submit the plan decision. Retry to continue.");
  // The refused decision may not stay in the thread as if it had been sent.
  await expect.poll(() => textOf(page, THREAD)).not.toContain("Yes, implement this plan");
  await clickOn(page, "Retry");
  // The edited title in the answer shows that Retry used the plan as changed, not as first
  // proposed.
  await untilReads(page, THREAD, "“Prepare the autumn sale early”");
  expect(await storedWishes(page)).toEqual(["The autumn sale", "Add a newsletter", "Yes, implement this plan"]);
  // Split at a text that occurs once, the thread gives two pieces. Three would mean that the
  // decision is shown twice.
  expect((await textOf(page, THREAD))?.split("Yes, implement this plan")).toHaveLength(2);
  await page.waitFor(MESSAGE_FIELD);
  // Carrying out the plan ends plan mode, so its button is gone.
  expect(await textOf(page, `${ASSISTANT} button[aria-label="Remove plan mode"]`)).toBeNull();
});

test("a child session opens over its parent, and a visit is left alone by what an earlier one still gets", async () => {
  const app = await launch();
  const { page } = app;
  const title = "Research competitors' prices";
  const overlay = `${ASSISTANT} section[aria-label="${title}"]`;
  await sendFromComposer(page, "agents");
  await untilReads(page, THREAD, "1 of 2 sub-agents finished.");
  // The child sessions are listed in this section, which has to be unfolded before one can be
  // pressed.
  await page.click(`${THREAD} button[aria-label^="Execution"][aria-expanded=false]`);
  await pressControl(page, title, THREAD);
  await untilReads(page, overlay, "sample figures");
  expect(await focusedName(page)).toBe("Close child session");
  expect(await accessibilityFaults(page, `${overlay} > header`)).toEqual([]);
  // One step back from the overlay must lead to the panel's own button and not into the covered
  // parent thread.
  await page.press("Shift+Tab");
  expect(await focusedName(page)).toBe("Close chat");
  await page.click(`${overlay} button[aria-label="Close child session"]`);
  expect(await textOf(page, overlay)).toBeNull();
  await page.waitFor(`${MESSAGE_FIELD}:focus`);

  await sendInNewSession(page, "files");
  await untilReads(page, '[role=dialog][aria-label="Files"]', ".csv");
  // The files open in a dialog of their own, but the focus stays where the next message is
  // written.
  await page.waitFor(`${MESSAGE_FIELD}:focus`);

  // Its answer takes a while, so it is still coming in while other sessions are held down and
  // visited.
  await sendInNewSession(page, "slow");
  // The new row moves the others.
  await page.waitFor(sessionRow("slow"));
  // Holding a row down draws its session unseen. Only a click shows it.
  const holdDown = async (title: string) => {
    await page.movePointer(sessionRow(title));
    await page.pressPointer();
    await page.waitFor(`${ASSISTANT} [style*=none] [data-slot=thread] [role=log]`);
  };
  // Let go outside the row, the press is no click: the session was drawn, but "slow" has to stay
  // the current one.
  await holdDown("files");
  await page.movePointer(THREAD);
  await page.releasePointer();
  await page.waitFor(`${sessionRow("slow")}[aria-current]`);
  // Its row moves to the top when it ends, which would be under somebody's click.
  await page.waitFor(`${ASSISTANT} button[aria-label="Send"]`);
  // This time the pointer is still on the row, so letting go completes the click and opens the
  // session.
  await holdDown("agents");
  await page.releasePointer();
  await page.waitFor(`${sessionRow("slow")}:not([aria-current])`);
  await untilReads(page, THREAD, "1 of 2 sub-agents finished.");
  // "Day 1" belongs to the slow session, whose text must not show up in this thread.
  expect(await textOf(page, THREAD)).not.toContain("Day 1");
  await sendFromComposer(page, "hello again");
  await untilReads(page, THREAD, "“hello again”");

  // No session has this id, so the message can't be delivered. It isn't lost: it waits in the
  // composer of the session opened next.
  await queue(page, "To nobody", { sessionId: "gone" });
  await untilShown(page, "This session was deleted");
  await page.click(sessionRow("agents"));
  await untilReads(page, MESSAGE_FIELD, "To nobody");
});

test("a thread that can't be read again stays, says so, and can be written to", async () => {
  const app = await connect(await launch());
  const { page } = app;
  const notice = "The latest messages could not be loaded.";
  for (const title of ["Lamps", "Hoses"]) await run(app, chatRequest(title));
  // The new row moves the other.
  await page.waitFor(sessionRow("Hoses"));
  // Both threads are read once while that still works, and "Hoses" is in front at the end. Going
  // back to "Lamps" then has an earlier reading to fall back on.
  for (const title of ["Lamps", "Hoses"]) {
    await page.click(sessionRow(title));
    await untilReads(page, THREAD, `found on “${title}”`);
  }

  // Makes the next reading of a thread fail, so it is ordered right before the click that causes
  // one.
  await orderFault(app, { chat: "chat-snapshot-get", error });
  await page.click(sessionRow("Lamps"));
  await untilShown(page, notice);
  await untilReads(page, THREAD, "found on “Lamps”");
  await focusComposer(page);
  await page.type("Bulbs");
  // Reads the thread again. The notice must go, while the messages and the word just typed stay.
  await clickOn(page, "Reload");
  await untilGone(page, notice);
  expect([await textOf(page, THREAD), await textOf(page, MESSAGE_FIELD)]).toEqual([
    expect.stringContaining("found on “Lamps”"),
    "Bulbs",
  ]);
});
