/*
 * Runs the application through `npm start`, first as a newcomer who follows the README and then
 * through an imported backup and Ctrl+C. The README's list is compared with the keys of
 * `FIRST_THINGS`, whose functions then carry out each proposal in one window, in that order. For
 * this `startAsNewcomer` builds a desktop in a temporary home with a browser to open links, and
 * `connectOnceRunning` attaches to that browser for the sign-in and to the store's browser later.
 * The second test follows process ids to see the restart and the end.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { type AddressInfo, createServer } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import {
  findChromium,
  killAll,
  type LaunchedApp,
  launchApp,
  processFamily,
  startDisplay,
  type TestPage,
} from "@korvane/shell/testing";
import { expect, onTestFinished, test } from "vitest";
import { resolveStoreProfileDir } from "../src/main/browser-mode/runtime/profile/browserFolders.ts";
import { MESSAGE_FIELD, sendFromComposer } from "./composerInWindow.ts";
import { connectToProfile, findPage, STEERABLE_BROWSERS, untilBesidePanel } from "./extensionInBrowser.ts";
import { HOME_FIELD } from "./homeInWindow.ts";
import { launchKorvane } from "./launchKorvane.ts";
import { openPage } from "./navigationInWindow.ts";
import { clickOn, screenText } from "./onScreen.ts";
import { CARD, THREAD, untilReads } from "./panelInWindow.ts";
import { expectLastRow, pressControl } from "./threadInWindow.ts";

const SLOW = { timeout: 60_000 };

interface Newcomer extends Pick<LaunchedApp, "home"> {
  page: TestPage;
}

/** What the README proposes to try first, word by word, and how it is done. */
const FIRST_THINGS: Record<string, (newcomer: Newcomer) => Promise<void>> = {
  "On **Home**, ask `Which of my products sell best?` and press Enter. The agent answers beside the page.": async ({
    page,
  }) => {
    await page.click(HOME_FIELD);
    await page.type("Which of my products sell best?");
    await page.press("Enter");
    // The sample answer itself is awaited, so the next proposal doesn't begin while this one is
    // being answered.
    await expectLastRow(page, /These are sample figures/);
  },

  "Write `approve the new budgets` to it. It asks before it changes anything; allow one change and reject the other.":
    async ({ page }) => {
      await sendFromComposer(page, "approve the new budgets");
      // Each click waits for its own product on the card. Otherwise "Reject" could fall on the
      // card for the flasks, and the count of 1 of 2 would be wrong.
      await untilReads(page, CARD, "Steel flasks");
      await clickOn(page, "Allow once");
      await untilReads(page, CARD, "Garden hoses");
      await clickOn(page, "Reject");
      await untilReads(page, THREAD, "I changed 1 of 2 budgets.");
    },

  "In **AI Browser**, launch Acme US. It opens in a browser of its own, signed in to nothing else, behind its own proxy. Click **Open the store** there once the security check has passed. Then write `browse s1` in Korvane: the agent reads the store's page and brings a picture of it.":
    async ({ page, home }) => {
      await openPage(page, "browser");
      // The selector takes a first row that has another row right after it, so a heading row alone
      // in its group doesn't match.
      await pressControl(page, "Launch", "tr:has(+ tr):first-child");
      // The store's browser keeps its own profile folder, worked out from company c1 and store s1.
      // That folder is how the test finds the browser that the click has launched.
      const profile = resolveStoreProfileDir(join(home, ".config/Korvane"), { companyId: "c1", storeId: "s1" });
      const browser = await connectOnceRunning(profile);
      const check = await findPage(browser, "/security-check");
      await untilBesidePanel(check);
      await check.press("Open the store");
      // The store's page has to be there before the agent is asked, because the expected answer
      // names its address.
      await findPage(browser, "sellercentral");
      await sendFromComposer(page, "browse s1");
      await expectLastRow(page, /I opened “.*sellercentral/);
    },

  "In **Scheduled tasks**, pick a suggestion: the agent makes a task of it. Run that from its menu under **Tasks**. What it found lies in the **Inbox**.":
    async ({ page }) => {
      await openPage(page, "schedule");
      await pressControl(page, "Collect new reviews every day", "[data-slot=schedule-page]");
      await clickOn(page, "Tasks");
      await page.click("article[data-task] button[aria-label='More actions']");
      await clickOn(page, "Run now");
      await openPage(page, "inbox");
      // A first entry in the list is the sign that the run started from the menu has delivered
      // something.
      await page.waitFor("[data-slot=inbox-list] li");
    },

  "In **Analysis**, install a few boards from the template center, and put one into the chat.": async ({ page }) => {
    await openPage(page, "analysis");
    await clickOn(page, "Template center");
    for (const code of ["vendor-sales", "weekly-review"]) {
      await page.movePointer(`[data-template=${code}]`);
      await page.click(`[data-template=${code}] [role=checkbox]`);
    }
    await clickOn(page, "Batch install");
    await pressControl(page, "Vendor sales", "nav[aria-label=Analysis]");
    // The board must have loaded in its frame before it is put into the chat.
    await page.waitFor("[data-slot=board-page] iframe[data-loaded]");
    await clickOn(page, "Add To Chat");
    await untilReads(page, MESSAGE_FIELD, "Vendor sales");
  },
};

test("what the README says first works for somebody who types `npm start`", async () => {
  const readme = readFileSync(join(import.meta.dirname, "../README.md"), "utf8");
  // Takes the text below the heading up to the first blank line that no digit follows, so blank
  // lines between numbered items don't end the list. Without a match the list is empty, and the
  // comparison below fails.
  const [, list = ""] = /^## Five things to try first\n+(.*?)\n\n(?!\d)/ms.exec(readme) ?? [];
  // "1. On … 2. Write …", each on its own line, splits into an empty piece, "On …" and "Write …";
  // hence the `slice(1)` below. Runs of white space become one space, so the README may wrap its
  // lines anywhere.
  const things = list.split(/^\d\. /m).map((text) => text.trim().replace(/\s+/g, " "));
  // Wording and order must both agree. Whoever edits a proposal in the README has to change its
  // key here as well.
  expect(things.slice(1)).toEqual(Object.keys(FIRST_THINGS));
  const { page, home } = await startAsNewcomer();
  await expect.poll(() => screenText(page), SLOW).toContain("Sign in");
  // The window fills the screen a moment after its page is there. A click that falls into that moment misses its button.
  await expect.poll(() => page.evaluate(() => innerWidth)).toBe(1600);
  await clickOn(page, "Sign in");
  const browser = await connectOnceRunning(join(home, "browser"));
  await (await findPage(browser, "/auth/login")).press("Continue");
  await expect.poll(() => page.call("authAPI.getAppContext"), SLOW).not.toBeNull();
  // One after the other, since all of them use the same window and the same chat panel.
  for (const tryIt of Object.values(FIRST_THINGS)) await tryIt({ page, home });
}, 300_000);

async function connectOnceRunning(profileDir: string) {
  // Chromium writes this file into its profile once its debugging port is open. With port 0 the
  // number isn't known beforehand, so the file is also where it can be learned.
  await expect.poll(() => existsSync(join(profileDir, "DevToolsActivePort")), SLOW).toBe(true);
  return connectToProfile(profileDir);
}

/** A desktop with a window manager, a tray and a browser, and in it the very command. Only the ports are its own. */
async function startAsNewcomer(): Promise<LaunchedApp & { page: TestPage }> {
  const home = mkdtempSync(join(tmpdir(), "korvane-home-"));
  const display = await startDisplay();
  // Built from nothing, so that no other variable of the test run reaches the tray.
  const env = { HOME: home, PATH: process.env.PATH, DISPLAY: display.name };
  const tray = spawn("tint2", { env, stdio: "ignore" });
  // Registered before the launch, so it cleans up even if that fails. Vitest runs these hooks in
  // reverse: the one below stops the application first, then this one ends the remaining
  // processes, the tray and the display. The home goes last, when they no longer write to it.
  onTestFinished(async () => {
    await killAll(() => processFamily(home));
    await endOf(tray);
    await display.stop();
    rmSync(home, { recursive: true, force: true, maxRetries: 5 });
  });
  // The files must be in place before the application first asks the system to open a link.
  installBrowser(home);
  const app = await launchApp("", {
    home,
    display: display.name,
    onSystemDesktop: true,
    // Drops the command that it is handed and puts the README's in its place.
    wrap: () => ["npm", "start"],
    env: {
      ...STEERABLE_BROWSERS,
      KORVANE_LOCAL_SERVICES_DIR: join(home, "services"),
      KORVANE_LOCAL_SERVICES_PORT: String(await findFreePort()),
    },
  });
  onTestFinished(async ({ task }) => {
    // The end of the output is printed for a failed test alone, and before the application is
    // stopped.
    if (task.result?.state === "fail") console.log(app.output().slice(-6000));
    await app.stop();
  });
  return { ...app, page: app.test.page() };
}

/** The one that the system opens links with. */
function installBrowser(home: string): void {
  // Becomes the `Exec` line of the desktop entry, where `%u` stands for the link to open. Port 0
  // lets the browser choose a free one, and the profile folder is the one that the sign-in step
  // watches.
  const command = [
    findChromium(process.env),
    `--user-data-dir=${join(home, "browser")}`,
    "--remote-debugging-port=0",
    "--no-first-run",
    "--no-sandbox",
    "%u",
  ];
  const files = {
    ".config/mimeapps.list": "[Default Applications]\nx-scheme-handler/http=browser.desktop\n",
    ".local/share/applications/browser.desktop": `[Desktop Entry]\nType=Application\nName=Browser\nExec=${command.join(" ")}\n`,
  };
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(home, path)), { recursive: true });
    writeFileSync(join(home, path), text);
  }
}

/**
 * Port 0 has the system choose. The number is read while the server still listens, as there is no
 * address after closing, and it is closed so that the local services can listen there.
 */
async function findFreePort(): Promise<number> {
  const server = createServer();
  await once(server.listen(0, "127.0.0.1"), "listening");
  const { port } = server.address() as AddressInfo;
  server.close();
  return port;
}

async function endOf(child: ChildProcess): Promise<void> {
  // `kill` gives false when the process has already ended. Its exit event is then past, and
  // waiting for it would never finish.
  if (child.kill()) await once(child, "exit");
}

test("npm start stays when an imported backup has Korvane start anew, and Ctrl+C then ends both", async () => {
  const app = await launchKorvane({ signIn: true, wrap: () => ["npm", "start"] });
  const { page } = app;
  const first = await app.mainPid();
  const backup = join(app.home, "backup.zip");
  // The answer is laid ready before the call that opens the dialog, and likewise for "open"
  // further down.
  await app.test.answer("save", backup);
  const { id: exportId } = await page.call("dataTransferAPI.pickExportPath");
  const rendererPreferences = { language: {}, workbenchLayout: {} };
  await page.call("dataTransferAPI.exportData", {
    backupPathId: exportId,
    includeDownloads: false,
    rendererPreferences,
  });
  await app.test.answer("open", [backup]);
  const { id: backupPathId } = await page.call("dataTransferAPI.pickImportPath");
  // The checksum from this check goes into the import call, which ties the import to the very file
  // that was looked at.
  const { backupSha256 } = await page.call("dataTransferAPI.preflightImport", { backupPathId });
  await page.call("dataTransferAPI.importData", { backupPathId, expectedBackupSha256: backupSha256 });

  await expect.poll(() => app.mainPid(), SLOW).not.toBe(first);
  // The main process is a new one by now, yet npm, which the test started, must still be running.
  expect(app.process.exitCode).toBeNull();
  // To the whole group, as a terminal does.
  process.kill(-Number(app.process.pid), "SIGINT");
  await app.exited;
  // The end of npm doesn't yet mean the end of its children, so this waits until none is left.
  await expect.poll(() => app.processIds(), SLOW).toEqual([]);
}, 180_000);
