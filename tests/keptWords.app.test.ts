/*
 * Follows words written to the agent through what could lose them: a refusal, a change of session,
 * a start from Home, text from other pages, archiving and deletion. One application goes through
 * it all, and later parts use sessions that earlier ones left. Some sessions and a draft are made
 * through the application's interfaces, while typing and clicks go through the window. Drafts are
 * stored by scope and key, and the key of an existing session is "session:" with its id.
 */
import { chatRequest } from "@korvane/agent-core/testing";
import { expect, test } from "vitest";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { connect, run, snapshot } from "./chatInWindow.ts";
import {
  ASSISTANT,
  clearComposer,
  composerContent,
  focusComposer,
  MESSAGE_FIELD,
  sendFromComposer,
} from "./composerInWindow.ts";
import { ANN } from "./expectEverybodyOn.ts";
import { HOME_FIELD } from "./homeInWindow.ts";
import { launchKorvane } from "./launchKorvane.ts";
import { openPage } from "./navigationInWindow.ts";
import { clickOn, untilShown } from "./onScreen.ts";
import { pressControl } from "./threadInWindow.ts";

const SESSIONS = "nav[aria-label=Sessions]";

test("what is written to the agent is sent, kept or given back, in an old and in a new session", {
  timeout: 300_000,
}, async () => {
  const app = await connect(
    await launchKorvane({ signIn: true, env: { KORVANE_AGENT_SPEED: "0.5", KORVANE_AGENT_FAULTS: "1" } }),
  );
  const { page } = app;
  const untilWritten = (text: string) => expect.poll(async () => (await composerContent(page)).text).toEqual(text);
  const choose = async (title: string, item: string) => {
    // Finds the session by the start of its title, in capitals or not, and opens the menu in the
    // same row.
    await page.click(`${SESSIONS} li:has(button[title^="${title}" i]) [aria-label="Session options"]`);
    await clickOn(page, item);
  };
  const storedText = async (draftKey: string) =>
    (await page.call("chatComposerDraftAPI.load", { scope: ANN, draftKey }))?.text;
  await page.resize(1920, 900);

  // A task has its own session, which no page follows.
  await run(app, chatRequest("cron 0 0 29 2 * compact"));
  const control = (action: string, params = {}) =>
    page.call("agentAPI.control", { resource: "cronTask", action, params });
  const { id, name } = (await control("list")).data.items[0];
  // Started by hand, because its own time comes only at midnight on 29 February.
  await control("runNow", { id });
  await page.waitFor(`${SESSIONS} button[title="${name}"]`);

  const { sessionId } = await run(app, chatRequest("compact the lamps"));
  await page.click(`${SESSIONS} button[title^="compact the" i]`);
  await untilShown(page, "can go on.");

  // Refused, and then another message goes out.
  for (const _ of ["old session", "new session"]) {
    // The first turn runs in the session opened above. The click at its end leads to a new one,
    // where the second turn does the same.
    await sendFromComposer(page, "refuse");
    await untilShown(page, "The agent refused the request");
    await sendFromComposer(page, "What sells best on https://www.amazon.com/");
    // The refused words come back although another message has gone out since. They must not be
    // lost, nor be mixed into that message.
    await untilWritten("refuse");
    await clearComposer(page);
    await page.type("  ");
    // Two blanks are no message. Either Send is disabled, or an answer is still running and Stop
    // is there.
    await page.waitFor(`${ASSISTANT} button[aria-label="Send"]:disabled, ${ASSISTANT} button[aria-label="Stop"]`);
    await clearComposer(page);
    await clickOn(page, "+ New Session");
    await untilWritten("");
  }
  const { messages } = await snapshot(app, sessionId);
  expect(JSON.stringify(messages)).toContain("What sells best on https://www.amazon.com/");

  // Half a message stays with the next new session, to be planned or not, whatever Home starts meanwhile.
  await page.click(`${ASSISTANT} button[aria-label="Add attachment"]`);
  await clickOn(page, "Plan mode\nPlan first, then execute");
  await focusComposer(page);
  await page.type("Half a thought");
  await openPage(page, "home");
  await page.click(HOME_FIELD);
  await page.type("compact from home");
  await page.waitFor("[data-slot=home] button[aria-label=Send]:enabled");
  await page.press("Enter");
  await page.waitFor(`${SESSIONS} button[title^="compact from home" i]`);
  // The session started from Home has its own, empty composer. The half message isn't shown in it,
  // and returns with the next new session below.
  await untilWritten("");
  await sendFromComposer(page, "compact again");
  await clickOn(page, "+ New Session");
  await untilWritten("Half a thought");
  // There is such a button only if plan mode was kept along with the text.
  await page.click(`${ASSISTANT} button[aria-label="Remove plan mode"]`);

  // What other pages put in leaves it alone, also in a session that isn't open.
  await openPage(page, "skills");
  await page.click('button[aria-label^="Use "][aria-label$=" in chat"]');
  // The skill is put before what was already written, as in "/name Half a thought".
  await untilWritten(expect.stringMatching(/^\/\S+ Half a thought$/));
  const { sessionId: alarming } = await run(app, chatRequest("alert the lamps"));
  // Gives the session a draft while the window shows another one. Analyze must then put its prompt
  // before "Why the" and not replace it.
  const halfAsked = { scope: ANN, draftKey: `session:${alarming}`, draft: { version: 2, text: "Why the" } };
  await page.call("chatComposerDraftAPI.save", halfAsked);
  await openPage(page, "inbox");
  await clickOn(page, "Analyze");
  await untilWritten(expect.stringMatching(/^Please continue analyzing .*Why the$/));
  await clickOn(page, "+ New Session");

  // A session whose answer ends moves to the top of the list, and another slips under the pointer.
  const statuses = async () =>
    (await page.call("agentAPI.chat.getSessionList", {})).items.map(({ status }: { status: string }) => status);
  await expect.poll(statuses).not.toContain("in_progress");

  // Archived while it runs: it says why nobody can write, and can be stopped.
  await clearComposer(page);
  await sendFromComposer(page, "slow walk");
  // The answer is under way by now, so the archiving meets a session that runs.
  await untilShown(page, "Day 2");
  await choose("slow", "Archive");
  await untilShown(page, "This session is archived.");
  await page.click(`${ASSISTANT} button[aria-label="Stop"]`);
  await page.waitFor(`${ASSISTANT} button[aria-label="Send"]:disabled`);
  expect(await accessibilityFaults(page, ASSISTANT)).toEqual([]);

  // A deleted session takes its draft along.
  await page.click(`${SESSIONS} button[title^="compact the" i]`);
  await focusComposer(page);
  await page.type("Not sent");
  // Waits until the draft is really stored. Otherwise the last check could pass because there had
  // never been one.
  await expect.poll(() => storedText(`session:${sessionId}`)).toBe("Not sent");
  await choose("compact the", "Delete");
  // The menu's Delete only asks. The button meant here is the one in the dialog, not another of
  // the same name on the page.
  await pressControl(page, "Delete", "[role=alertdialog], [role=dialog]");
  await page.waitFor(MESSAGE_FIELD);
  await expect.poll(() => storedText(`session:${sessionId}`)).toBeUndefined();
});
