/*
 * Checks what becomes of the main window when it is closed, lost, crashed or called back from the
 * tray. Each test starts a desktop of its own, so no stored close behavior or recorded dialog
 * passes from one to the next. A close comes from the page, with the replies to its dialogs queued
 * beforehand, and `outcome` boils the result down to one word. Where timing matters, a `PhaseGate`
 * holds back a reply or the tray, so that the test can act in between.
 */
import { describe, expect, test, vi } from "vitest";
import { readCloseBehavior } from "../../storage/closeBehavior.ts";
import { PhaseGate } from "../bootstrap/PhaseGate.ts";
import { type Desktop, startDesktop } from "./desktop.fixture.ts";

const NOTICE = "Korvane can't run in the notification area";

/**
 * The exit code comes first: once the application has quit, the window's visibility says nothing
 * more.
 */
function outcome({ shell, window }: Desktop) {
  if (shell.exitCode() !== null) return "quit";
  return window.isVisible() ? "open" : "hidden";
}

/**
 * Replies are queued before the close that raises the dialogs, and are used up in order: with `0,
 * 1` the close question gets 0 and the notice after it gets 1. A reply may also be a promise,
 * which leaves its dialog open until it resolves.
 */
async function closeAnswering(desktop: Desktop, ...replies: unknown[]) {
  for (const reply of replies) await desktop.shell.test.answer("message", reply);
  await desktop.page.close();
}

const titlesShown = async ({ recorded }: Desktop) => (await recorded("dialog")).map(({ title }) => title);

describe("the main window", () => {
  test("is shown at once, maximized; the page steers it and hears what happens", async () => {
    const { page, window, ask, onCreated } = await startDesktop();
    const heard = () =>
      Promise.all([page.heard("desktopAPI.onWindowVisibilityChanged"), page.heard("desktopAPI.onFullScreenChanged")]);
    // Called for its effect, before the first change of state; the lists compared at the end start
    // with the changes made below.
    await heard();
    expect(onCreated).toHaveBeenCalledOnce();
    expect(window).toMatchObject({ options: { show: true, overlay: { height: 36 } } });
    expect([window.isVisible(), window.isMaximized()]).toEqual([true, true]);

    await ask("window:maximize");
    expect(window.isMaximized()).toBe(false);
    await ask("window:toggle-full-screen");
    expect(await ask("window:get-full-screen")).toBe(true);
    await ask("window:toggle-full-screen");
    await ask("window:minimize");
    expect(await ask("window:get-visibility")).toBe(false);
    window.restore();
    await ask("window:close");
    // Visibility: minimizing gives false, restoring true, and closing false, since the window is
    // only hidden. Full screen was switched on and off once.
    expect(await heard()).toEqual([
      [false, true, false],
      [true, false],
    ]);
  });

  test("whose page has crashed is loading again as soon as it is asked for", async () => {
    const { page, window, windowManager } = await startDesktop();
    await page.crash();
    // The window object stays the same and only its page is loaded anew, so references to the
    // window remain good.
    expect(windowManager.ensureMain()).toBe(window);
    expect([window.isCrashed(), await page.call("systemAPI.getLocale")]).toEqual([false, expect.any(String)]);
  });

  test("comes back restored from the tray, and is made anew when it was lost", async () => {
    const { shell, window, windowManager, onCreated } = await startDesktop();
    // Minimized and hidden at once, so that merely showing it wouldn't be enough to bring it back.
    window.minimize();
    window.hide();
    await shell.test.clickTray("Open Korvane");
    expect([window.isVisible(), window.isMinimized(), shell.windows.focused()]).toEqual([true, false, window]);

    window.destroy();
    expect(windowManager.getMain()).toBeNull();
    await shell.test.clickTray("Open Korvane");
    expect(windowManager.getMain()?.isVisible()).toBe(true);
    // Once for the window made at the start and once for its replacement.
    expect(onCreated).toHaveBeenCalledTimes(2);
  });

  test.each(["in sight", "in the tray"])("that is lost %s comes back there by itself", async (place) => {
    const { shell, window, windowManager } = await startDesktop();
    if (place === "in the tray") window.hide();
    window.destroy();
    // The replacement comes some time after the loss, hence the polling; until then `getMain()`
    // may be null and the value undefined. It is maximized even when it stays hidden.
    await expect.poll(() => windowManager.getMain()?.isMaximized()).toBe(true);
    expect(windowManager.getMain()?.isVisible()).toBe(place === "in sight");
    await shell.test.clickTray("Open Korvane");
    expect(windowManager.getMain()?.isVisible()).toBe(true);
  });

  test("on Windows a click on the icon forces it forward without leaving it on top", async () => {
    const { shell, window } = await startDesktop({ platform: "win32" });
    const steps: string[] = [];
    // The three methods are replaced on this one window, so that the order of the calls can be
    // compared and not just their end state.
    window.setAlwaysOnTop = (on) => steps.push(`on top: ${on}`);
    window.moveTop = () => steps.push("raise");
    window.focus = () => steps.push("focus");
    await shell.test.clickTray();
    expect(steps).toEqual(["on top: true", "raise", "focus", "on top: false"]);
  });

  test("on macOS it has the system's buttons only in full screen, and hides whatever is stored", async () => {
    const desktop = await startDesktop({ platform: "darwin" });
    await desktop.ask("window:toggle-full-screen");
    await desktop.ask("window:toggle-full-screen");
    const calls = (await desktop.recorded("badge")).filter(({ call }) => call === "showWindowButtons");
    // The first false is from the start, before any toggling; true comes with entering full screen
    // and the last false with leaving it.
    expect(calls.map(({ on }) => on)).toEqual([false, true, false]);

    await desktop.ask("window:close-behavior:set", "quit");
    await desktop.page.close();
    // "quit" was stored without complaint, yet on this platform the close doesn't follow it.
    expect(outcome(desktop)).toBe("hidden");
  });

  test.each([
    ["win32", "session-end"],
    ["darwin", "before-quit-for-update"],
  ] as const)("on %s it really closes after %s", async (platform, event) => {
    const { shell, page, window } = await startDesktop({ platform });
    // Has to come before the close, which would otherwise leave the window alive.
    await shell.test.emit(event);
    await page.close();
    expect(window.isDestroyed()).toBe(true);
  });
});

describe("the close question of Windows", () => {
  // Button numbers are positions in the `buttons` list below: 0 minimizes, 1 quits, 2 cancels. The
  // ticked box is stored only along with a real choice, so cancelling with it ticked leaves "ask".
  test.each([
    { reply: { button: 0 }, ends: "hidden", stored: "ask" },
    { reply: { button: 0, checked: true }, ends: "hidden", stored: "hide" },
    { reply: { button: 1, checked: true }, ends: "quit", stored: "quit" },
    { reply: { button: 2, checked: true }, ends: "open", stored: "ask" },
  ])("$reply ends $ends and leaves $stored stored", async ({ reply, ends, stored }) => {
    const desktop = await startDesktop({ platform: "win32" });
    await closeAnswering(desktop, reply);
    expect([outcome(desktop), readCloseBehavior(desktop.database)]).toEqual([ends, stored]);
    expect(await desktop.recorded("dialog")).toMatchObject([
      { buttons: ["Minimize to tray", "Quit Korvane", "Cancel"], checkbox: "Don't show this again", cancelId: 2 },
    ]);
  });

  test.each([
    ["hide", "hidden"],
    ["quit", "quit"],
  ])("isn't asked once %s is stored, and nothing else can be stored", async (behavior, ends) => {
    const desktop = await startDesktop({ platform: "win32" });
    await desktop.ask("window:close-behavior:set", behavior);
    // The value is refused before anything is written, so the read that follows still finds the
    // earlier choice.
    await expect(desktop.ask("window:close-behavior:set", "never")).rejects.toThrow();
    expect(await desktop.ask("window:close-behavior:get")).toBe(behavior);
    await desktop.page.close();
    expect([outcome(desktop), await titlesShown(desktop)]).toEqual([ends, []]);
  });

  test("is asked once however often the user closes, and yields to a choice made in the settings meanwhile", async () => {
    const desktop = await startDesktop({ platform: "win32" });
    const reply = new PhaseGate<unknown>();
    // The reply is a pending promise, so the question is still open when the second close and the
    // change of the setting arrive.
    await closeAnswering(desktop, reply.wait());
    await desktop.page.close();
    await desktop.ask("window:close-behavior:set", "quit");
    reply.open({ button: 0, checked: true });

    expect(await titlesShown(desktop)).toEqual(["Close Korvane"]);
    // The late answer still hides the window this time, but its ticked box doesn't overwrite the
    // "quit" stored meanwhile.
    expect([outcome(desktop), readCloseBehavior(desktop.database)]).toEqual(["hidden", "quit"]);
  });

  test("an answer that comes during a quit changes nothing", async () => {
    const desktop = await startDesktop({ platform: "win32" });
    const reply = new PhaseGate<unknown>();
    await closeAnswering(desktop, reply.wait());
    // The question is open at this point; from here on its answer may neither hide the window nor
    // store "hide".
    desktop.windowManager.allowCloseForQuit();
    reply.open({ button: 0, checked: true });
    // The titles are dropped: waiting for them gives the released answer time to be handled before
    // the state is read.
    await titlesShown(desktop);
    expect([outcome(desktop), readCloseBehavior(desktop.database)]).toEqual(["open", "ask"]);
  });

  test("hides the window when it can't be asked, or its answer can't be stored", async () => {
    const desktop = await startDesktop({ platform: "win32" });
    // No reply is queued, so the question fails and hiding is the fallback.
    await desktop.page.close();
    expect(outcome(desktop)).toBe("hidden");

    desktop.window.show();
    // SQLite now refuses writes but still reads, so the question is asked as usual and only
    // storing its answer fails.
    desktop.database.pragma("query_only = ON");
    await closeAnswering(desktop, { button: 0, checked: true });
    expect(outcome(desktop)).toBe("hidden");
    expect(desktop.logged()).toContain("[window] failed to save close preference");
  });

  test("speaks the system's language until the page has told its own", async () => {
    const desktop = await startDesktop({
      platform: "win32",
      prepare: ({ shell }) => shell.test.set({ locale: "zh-TW" }),
    });
    // Answer 2 cancels and leaves the window open, so that the second close can ask again in the
    // other language.
    await closeAnswering(desktop, 2);
    await desktop.inbox("setLocale", "en");
    await closeAnswering(desktop, 2);
    expect(await titlesShown(desktop)).toEqual(["关闭 Korvane", "Close Korvane"]);
  });
});

describe("without a way back the window stays, and says why", () => {
  test("when the desktop has no tray, also after the close question", async () => {
    const desktop = await startDesktop({ platform: "win32", prepare: ({ shell }) => shell.test.set({ tray: false }) });
    // The first 0 chooses the tray; as there is none, the notice follows, and its own 0 keeps the
    // window open.
    await closeAnswering(desktop, 0, 0);
    expect([outcome(desktop), await titlesShown(desktop)]).toEqual(["open", ["Close Korvane", NOTICE]]);
    // The same way again, but 1 on the notice quits.
    await closeAnswering(desktop, 0, 1);
    expect(outcome(desktop)).toBe("quit");
  });

  test("when the icon's file is missing", async () => {
    const desktop = await startDesktop({
      // Points the resources at a folder without icons, so the tray finds no image to load.
      prepare: ({ shell }) => vi.spyOn(shell.app, "path").mockReturnValue("/none"),
    });
    await closeAnswering(desktop, 0);
    expect([outcome(desktop), await titlesShown(desktop)]).toEqual(["open", [NOTICE]]);
    expect(desktop.logged()).toContain("[tray] failed to initialize; keeping the main window visible");
  });

  test("when the tray has died, even if the notice fails too", async () => {
    const desktop = await startDesktop();
    desktop.trayManager.getTray()?.destroy();
    // No reply is queued, so this first notice fails. It is recorded all the same, which is why
    // two titles are expected.
    await desktop.page.close();
    await closeAnswering(desktop, 0);
    expect([outcome(desktop), await titlesShown(desktop)]).toEqual(["open", [NOTICE, NOTICE]]);
  });
});

describe("a tray that is slow to come", () => {
  async function startWithSlowTray() {
    const docked = new PhaseGate<void>();
    const desktop = await startDesktop({
      prepare({ shell }) {
        // The original is kept before it is replaced; calling `shell.trays.create` inside the
        // wrapper would call the wrapper again.
        const { create } = shell.trays;
        shell.trays.create = (image) => docked.wait().then(() => create(image));
      },
    });
    return { desktop, docked };
  }

  test("doesn't hold the window up, and isn't taken for a missing one", async () => {
    const { desktop, docked } = await startWithSlowTray();
    await desktop.page.close();
    // Still open, because the close is waiting to learn whether there will be a tray.
    expect(outcome(desktop)).toBe("open");
    docked.open();
    // The order in the array matters: awaiting the titles first lets the pending close finish
    // before `outcome` looks at the window.
    expect([await titlesShown(desktop), outcome(desktop)]).toEqual([[], "hidden"]);
  });

  test("leaves no icon behind when the application has quit meanwhile", async () => {
    const { desktop, docked } = await startWithSlowTray();
    // The tray is given up while its icon is still on the way; the icon that arrives afterwards
    // must not stay.
    desktop.trayManager.destroy();
    docked.open();
    expect(await desktop.shell.test.tray()).toBeNull();
  });
});
