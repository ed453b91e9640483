/*
 * Checks what survives when the agent goes away and comes back, be it through an export or a
 * crash: loaded console pages, half-typed fields and the message being written. A marker attribute
 * set on an element tells whether that very element is still there, since a newly mounted one
 * lacks it. The tests get their application from one shared launcher, and each restart is awaited
 * until the navigation rail has been replaced.
 */
import { join } from "node:path";
import type { TestPage } from "@korvane/shell/testing";
import { expect, test } from "vitest";
import { clearComposer, MESSAGE_FIELD } from "./composerInWindow.ts";
import { ANN, expectEverybodyOn } from "./expectEverybodyOn.ts";
import { FORM, openTemplate } from "./homeInWindow.ts";
import type { Korvane } from "./launchKorvane.ts";
import { openCompanyList, openPage } from "./navigationInWindow.ts";
import { clickOn } from "./onScreen.ts";
import { shareKorvane } from "./shareKorvane.ts";

const FRAME = "[role=tabpanel] iframe";
const RAIL = "[data-slot=navigation-rail]";
const launch = shareKorvane({ signIn: true });

/**
 * A frame can load again without being replaced, so its load event takes the mark away too. The
 * rail loses its mark only by being replaced.
 */
const mark = (page: TestPage, selector: string) =>
  page.evaluate((wanted: string) => {
    const element = document.querySelector(wanted);
    element?.addEventListener("load", () => element.removeAttribute("data-marked"));
    element?.setAttribute("data-marked", "");
  }, selector);
/**
 * Gives undefined, not false, while no such element exists. Polling for false therefore waits
 * until the new rail is there, not just until the old one is gone.
 */
const isMarked = (page: TestPage, selector: string) =>
  page.evaluate((wanted: string) => document.querySelector(wanted)?.hasAttribute("data-marked"), selector);

/** Everything but the console pages is mounted anew when the agent comes back. */
async function duringRestart(app: Korvane, restart: (app: Korvane) => unknown): Promise<void> {
  // Has to come before the restart, or the mark could land on the new rail and never go.
  await mark(app.page, RAIL);
  await restart(app);
  await expect.poll(() => isMarked(app.page, RAIL), { timeout: 60_000 }).toBe(false);
  await expectEverybodyOn(app, ANN);
}

async function exportBackup({ page, test, home }: Korvane): Promise<void> {
  // The answer to the save dialog is laid ready before the call that asks for a path. The time in
  // the name keeps repeated exports apart.
  await test.answer("save", join(home, `${Date.now()}.quorell-backup.zip`));
  const { id: backupPathId } = await page.call("dataTransferAPI.pickExportPath");
  const rendererPreferences = { language: {}, workbenchLayout: {} };
  await page.call("dataTransferAPI.exportData", { backupPathId, includeDownloads: false, rendererPreferences });
}

async function crashAgent({ page }: Korvane): Promise<void> {
  // The process can't catch SIGKILL, so it gets no chance to save or tidy up.
  process.kill((await page.call("agentAPI.getContextState")).pid, "SIGKILL");
}

test("a console page isn't loaded again by Home, a link, an export or a crash of the agent", async () => {
  const app = await launch();
  const { page } = app;
  await clickOn(page, "Business");
  await page.click("[data-business-menu=orders]");
  // Marking before the first load has ended would let that load remove the mark.
  await page.waitFor(`${FRAME}[data-loaded]`);
  await mark(page, FRAME);
  await clickOn(page, "AI");
  await openPage(page, "home");
  await app.test.emit("open-url", "korvane://settings");
  await page.waitFor("[role=tabpanel]:not([hidden])");
  expect(await isMarked(page, FRAME)).toBe(true);
  for (const restart of [exportBackup, crashAgent]) {
    await duringRestart(app, restart);
    expect(await isMarked(page, FRAME)).toBe(true);
  }
}, 180_000);

const INSTRUCTIONS = "[role=tabpanel] textarea";
const showSettings = async ({ page, test }: Korvane) => {
  await test.emit("open-url", "korvane://settings?section=personalization");
  await page.waitFor(`${INSTRUCTIONS}:enabled`);
};

// `open` leads to a focused, empty field, and `comeBack` returns to it after the link has shown
// another page.
test.each([
  {
    where: "the settings",
    field: INSTRUCTIONS,
    open: async (app: Korvane) => {
      await showSettings(app);
      await app.page.click(INSTRUCTIONS);
    },
    comeBack: async (app: Korvane) => {
      await openPage(app.page, "home");
      await showSettings(app);
    },
  },
  {
    where: "a dialog",
    field: "#create-organization-name",
    open: async ({ page }: Korvane) => {
      await openCompanyList(page);
      await clickOn(page, "Create organization");
    },
    // Nothing to do: the dialog has to stay open while the page behind it changes.
    comeBack: () => {},
  },
  {
    where: "a form on Home",
    field: `${FORM} input`,
    open: async ({ page }: Korvane) => {
      await openPage(page, "home");
      await openTemplate(page, "社媒与邮件营销", "账号诊断");
    },
    comeBack: ({ page }: Korvane) => openPage(page, "home"),
  },
])(
  "what is half typed in $where outlives a link, an export and a crash of the agent",
  async (place) => {
    const app = await launch();
    const { page } = app;
    // Undefined while the field is missing, so the polls below also wait for it to be mounted
    // again.
    const value = () =>
      page.evaluate((field: string) => document.querySelector<HTMLInputElement>(field)?.value, place.field);
    await place.open(app);
    // Typing goes to whatever has the focus, so the letters would be lost without this wait.
    await page.waitFor(`${place.field}:focus`);
    await page.type("Half a thou");
    await app.test.emit("open-url", "korvane://skills");
    await page.waitFor("[data-slot=skills-page]");
    await place.comeBack(app);
    await expect.poll(value).toBe("Half a thou");
    // `comeBack` isn't called here: after a restart the place itself must reappear with its text.
    for (const restart of [exportBackup, crashAgent]) {
      await duringRestart(app, restart);
      await expect.poll(value).toBe("Half a thou");
    }
  },
  180_000,
);

test("whoever types on within a message while the agent crashes and comes back loses no letter, nor their place", async () => {
  const app = await launch();
  const { page } = app;
  await page.click(MESSAGE_FIELD);
  await page.type("()");
  // Puts the caret between the brackets. Were it lost on the way, later letters would land outside
  // them and the comparison would fail.
  await page.press("ArrowLeft");
  await mark(page, RAIL);
  await crashAgent(app);
  let typed = "";
  // Counts only letters after which the rail is found without its mark. If that first happens
  // after the 40th letter, typing ends with the 49th, so it covers the time before, during and
  // after the return.
  for (let after = 0; after < 10; after += (await isMarked(page, RAIL)) ? 0 : 1) {
    // Runs from a to z and starts over, so the 27th letter is an a again and a gap or a swap shows
    // up in the text.
    const letter = String.fromCharCode(97 + (typed.length % 26));
    await page.press(letter);
    typed += letter;
  }
  const text = (wanted: string) => document.querySelector(wanted)?.textContent;
  await expect.poll(() => page.evaluate(text, MESSAGE_FIELD)).toBe(`(${typed})`);
  // The application is shared, so the draft mustn't stay behind.
  await clearComposer(page);
}, 180_000);
