/*
 * Tests the skills page in a running window, from the library's list to a skill's own tab. The
 * first test goes from a failed sync to a good one, turns a skill off and opens another that the
 * chat has made; the second follows a personal copy from its creation to its deletion. Both act
 * through the page and wait for its text, and the order of steps matters, since later ones use the
 * skills that earlier ones left.
 */
import { checked, nonNegativeInteger, openRecord } from "@korvane/protocol";
import type { TestPage } from "@korvane/shell/testing";
import { expect, test } from "vitest";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { MESSAGE_FIELD, sendFromComposer } from "./composerInWindow.ts";
import { openPage, switchCompany } from "./navigationInWindow.ts";
import { clickOn, untilGone, untilShown } from "./onScreen.ts";
import { CARD, launchWithPanel, SHOWN_TAB, sendInNewSession, THREAD, textOf, untilReads } from "./panelInWindow.ts";
import { shareKorvane } from "./shareKorvane.ts";

const launch = shareKorvane({ signIn: true, env: { KORVANE_AGENT_SEED: "demo" } }, launchWithPanel);

const LIBRARY = "[data-slot=skills-page]";
const NAME_FIELD = "[role=dialog] input";
const card = (name: string) => `${LIBRARY} [data-skill="${name}"]`;
const detail = (name: string) => `[data-skill-detail="${name}"]`;

async function chooseAction(page: TestPage, name: string, action: string): Promise<void> {
  await page.click(`${detail(name)} button[aria-label^="Open actions"]`);
  await clickOn(page, action);
}

/**
 * Selects what the field holds before typing, so the new name replaces it. That is needed because
 * the dialog opens with a name in it, or still holds one that was refused.
 */
async function copyAs(page: TestPage, name: string): Promise<void> {
  await page.click(NAME_FIELD);
  await page.press("Control+a");
  await page.type(name);
  await clickOn(page, "Create copy");
}

test("a failed sync is retried, a skill that is off does nothing, and a new one appears with its files", async () => {
  const { page } = await launch();
  await openPage(page, "skills");
  await untilReads(page, `${LIBRARY} section[aria-label=Korvane]`, "Sync failed");
  await untilGone(page, "Initializing...");
  expect(await textOf(page, card("competitor-watch"))).toBeNull();
  expect(await accessibilityFaults(page, LIBRARY)).toEqual([]);

  // A placeholder may be gone again before the test looks.
  await page.evaluate((library: string) => {
    const section = document.querySelector(`${library} section[aria-label=Korvane]`) as HTMLElement;
    new MutationObserver(() => {
      // `??=` keeps the first text that was seen with a placeholder, and later changes don't
      // overwrite it. It is stored on the body, outside the section that is being redrawn.
      if (section.querySelector("[data-card-state=initializing]")) document.body.dataset.seen ??= section.textContent;
    }).observe(section, { childList: true, subtree: true });
  }, LIBRARY);
  await page.click('button[aria-label="Retry syncing Korvane"]');
  await untilReads(page, card("competitor-watch"), "Compares the prices");
  // The progress and the new card's placeholder must have been visible together: one of one skill,
  // with "Initializing" right after its name.
  expect(await page.evaluate(() => document.body.dataset.seen)).toMatch(/1 \/ 1.*Competitor WatchInitializing/);
  await untilGone(page, "Sync failed");

  const tasks = () => page.call("agentAPI.control", { resource: "cronTask", action: "list", params: {} });
  // The number of tasks before the skill is turned off. `checked` makes the test fail here if the
  // answer has another shape, instead of comparing undefined with undefined below.
  const { total } = checked(openRecord({ data: openRecord({ total: nonNegativeInteger }) }), await tasks()).data;
  await page.click('button[aria-label="Use Create Cron in chat"]');
  await untilReads(page, MESSAGE_FIELD, "/create-cron");
  await page.click('button[aria-label="Disable Create Cron"]');
  await page.waitFor(`${card("create-cron")}[data-enabled=false]`);
  await sendFromComposer(page, "Watch the prices");
  await untilReads(page, THREAD, "These are sample figures");
  // The message got an ordinary answer, and no task was added: the total is still the one from
  // before.
  expect(await tasks()).toMatchObject({ data: { total } });

  await clickOn(page, "New skill");
  await page.click(`${card("weekly-review")} button[aria-label="Skill Weekly Review"]`);
  await page.click(`${detail("weekly-review")} button[title="report.md"]`);
  await untilReads(page, detail("weekly-review"), "Week in review");
  expect(await accessibilityFaults(page, detail("weekly-review"))).toEqual([]);
});

test("a built-in skill is copied, changed in one chat, used in another, and deleted", async () => {
  const { page } = await launch();
  // Where nobody has made a skill yet.
  await switchCompany(page, "Beta Trading");
  await openPage(page, "skills");
  await page.click(`${card("create-cron")} p`);
  await chooseAction(page, "create-cron", "Copy as personal skill");
  await page.waitFor(`${NAME_FIELD}:focus`);
  // The menu that has closed would like the focus for its button.
  await untilGone(page, "Copy as personal skill");
  await page.waitFor(`${NAME_FIELD}:focus`);
  await copyAs(page, "my-tasks");
  await untilReads(page, SHOWN_TAB, "my-tasks");

  await chooseAction(page, "my-tasks", "Copy");
  // A name with a space is refused, and then one that is taken. The dialog stays open both times,
  // so the next attempt can go on in the same field.
  await copyAs(page, "my tasks");
  await untilReads(page, "[role=dialog]", "cannot contain whitespace");
  await copyAs(page, "my-tasks");
  await untilShown(page, "already");
  // The refused name is still in the field, ready to be changed.
  expect(
    await page.evaluate((field: string) => document.querySelector<HTMLInputElement>(field)?.value, NAME_FIELD),
  ).toBe("my-tasks");
  await clickOn(page, "Cancel");

  await chooseAction(page, "my-tasks", "Edit in chat");
  await untilReads(page, CARD, "What should /my-tasks do differently?");
  // The answer is typed without clicking, so the card's own field must have the focus first.
  await page.waitFor(`${CARD} [aria-label=Custom]:focus`);
  await page.type("Never run on Sundays.");
  await page.press("Control+Enter");
  // The open tab shows the change without being opened again.
  await untilReads(page, detail("my-tasks"), "Never run on Sundays.");
  expect(await accessibilityFaults(page, detail("my-tasks"))).toEqual([]);

  // Another session, so the skill comes from where it was saved and not from the conversation that
  // changed it.
  await sendInNewSession(page, "skill my-tasks");
  await untilReads(page, THREAD, "I've loaded /my-tasks");

  await chooseAction(page, "my-tasks", "Delete");
  await clickOn(page, "Confirm delete");
  // Deleting a skill must also close its tab, which would otherwise show something that no longer
  // exists.
  await expect.poll(() => textOf(page, "[data-slot=tab-bar]")).not.toContain("my-tasks");
  await openPage(page, "skills");
  await clickOn(page, "Personal");
  await untilReads(page, LIBRARY, "No personal skills yet");
});
