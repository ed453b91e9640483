/*
 * Runs the same application headless and under a window manager, and checks that the main process,
 * the page and the desktop agree about each window. Tests act through `inMain`, through the page
 * or, as a user would, through wmctrl and xdotool, then poll, because the effects arrive later.
 * Those that count window ids, quit or kill processes `launch` an application of their own. The
 * others `borrow` the shared one, so their expected events are built from the window's actual id.
 */
import { readFileSync } from "node:fs";
import { setTimeout as sleep } from "node:timers/promises";
import { describe, expect, test } from "vitest";
import type { Api } from "./bridge.fixture.ts";
import type { CheckApp } from "./checkApp.fixture.ts";
import { SCREENS, useCheckApp } from "./useCheckApp.fixture.ts";

declare const api: Api;
declare const window: Window & { frameCount: number };

/**
 * The arguments are separated by zero characters, so callers look for parts of the text. It throws
 * once the process is gone.
 */
const commandLineOf = (pid: number | undefined) => readFileSync(`/proc/${pid}/cmdline`, "utf8");

/** Not on every page: it would keep all of them drawing. */
function countFrames(): void {
  // Starting again from zero makes the count speak for the time after this call only.
  window.frameCount = 0;
  (function count() {
    window.frameCount++;
    requestAnimationFrame(count);
  })();
}

/**
 * The process is not known at once after opening, so this polls first and then asks again for the
 * value. `index` is a place among the windows, not a window id.
 */
async function pagePid(app: CheckApp, index = 0): Promise<number> {
  const ask = () => app.inMain((main, at) => main.window(at).processId(), index);
  await expect.poll(ask).toBeDefined();
  return Number(await ask());
}

describe.each(SCREENS)("windows, %s", (screen) => {
  const { launch, borrow, onDisplay } = useCheckApp(screen);
  const hasScreen = screen !== "headless";
  // Without a screen `onDisplay` gives no output and this is false, so `toBe(hasScreen)` fits both
  // runs.
  const listed = () => onDisplay("wmctrl", "-l").includes("Shell check");

  test("one is made hidden, maximized and shown; the user's close hides it while its page runs on", async () => {
    const app = await launch({ args: ["--no-window"] });
    const { page } = app;
    // `hidesOnClose` is set before the window exists and stays on for both rounds below.
    await app.inMain((main) => {
      main.hidesOnClose = true;
      main.open({ show: false });
    });
    // The exact list shows that a hidden window loads and gets ready without any "show".
    await expect.poll(app.events).toEqual(["1 finished-loading", "1 ready-to-show"]);
    await expect.poll(listed).toBe(false);
    await app.inMain((main) => [main.window().maximize(), main.window().show()]);

    // The second round shows that a window hidden by a close can be shown and closed again.
    for (let round = 1; round <= 2; round++) {
      await expect.poll(() => page.evaluate(() => innerWidth)).toBe(1600);
      await expect.poll(listed).toBe(hasScreen);
      // The window manager asks as a user's click would; headless, the page's own close takes that
      // part.
      if (hasScreen) onDisplay("wmctrl", "-c", "Shell check");
      else await page.close();
      // Only the tail is compared, since the list keeps growing with loads and earlier rounds.
      await expect.poll(async () => (await app.events()).slice(-3)).toEqual(["1 show", "1 close", "1 hide"]);
      await expect.poll(listed).toBe(false);
      await page.evaluate(countFrames);
      // Browsers normally stop animation frames in hidden pages, so passing 20 shows that this one
      // is still drawn.
      await expect.poll(() => page.evaluate(() => window.frameCount)).toBeGreaterThan(20);
      await page.reload();
      // The page reloads itself here, after the test's own reload. The timer lets `evaluate`
      // return before its page goes away.
      await page.evaluate(() => void setTimeout(() => location.reload()));
      const loads = async () => (await app.events()).filter((event) => event === "1 finished-loading").length;
      // One first load and two reloads per round: 3 after the first round, 5 after the second.
      await expect.poll(loads).toBe(1 + 2 * round);
      // Gives the "1 show" that the next round expects before its close.
      await app.inMain((main) => main.window().show());
    }
    await expect.poll(listed).toBe(hasScreen);
    await expect.poll(() => app.inMain((main) => main.window().bounds().width)).toBe(1600);
    expect(await app.inMain((main) => main.window().isMaximized())).toBe(true);

    // From here a close is final, so the last event is "closed" where it was "hide".
    await app.inMain((main) => Object.assign(main, { hidesOnClose: false }).hidesOnClose);
    await page.close();
    await expect.poll(async () => (await app.events()).slice(-2)).toEqual(["1 close", "1 closed"]);
    await expect.poll(listed).toBe(false);
  });

  test("states and bounds reach the real window, which keeps its minimum size", async () => {
    const app = await borrow({ minWidth: 700, minHeight: 500 });
    const width = () => app.page.evaluate(() => outerWidth);
    await expect.poll(width).toBe(900);
    await app.inMain((main) => main.window().setFullScreen(true));
    await expect.poll(width).toBe(1600);
    // Three changes in one call, with no wait between them; each must still be reported once and
    // in this order.
    await app.inMain((main) => [main.window().minimize(), main.window().restore(), main.window().setFullScreen(false)]);
    await expect.poll(width).toBe(900);
    // The width of 100 is below the minimum and becomes 700; the height of 600 is above its own
    // minimum.
    await app.inMain((main) => main.window().setBounds({ x: 40, y: 50, width: 100, height: 600 }));
    await expect.poll(width).toBe(700);
    const changes = ["enter-full-screen", "minimize", "restore", "leave-full-screen"];
    // Loading events are left out. The comparison is exact, so a change reported twice would fail
    // too.
    expect((await app.events()).filter((event) => !/load|ready/.test(event))).toEqual(
      changes.map((change) => `${app.windowId} ${change}`),
    );
  });

  test.runIf(hasScreen)("what the user does to a window is noticed", async () => {
    const app = await borrow({ minWidth: 700, minHeight: 500 });
    // The one of the test before may take a moment to go.
    await expect.poll(() => onDisplay("wmctrl", "-l").split("\n")).toEqual([expect.stringContaining("Shell check")]);
    await expect.poll(() => app.page.evaluate(() => outerWidth)).toBe(900);
    // The first column is the desktop's id of the window, which aims the later commands at exactly
    // this one.
    const id = onDisplay("wmctrl", "-l").split(" ")[0] ?? "";
    // 550 is under the minimum of 700, which has to hold against the desktop as well as against
    // `setBounds`.
    onDisplay("xdotool", "windowsize", id, "550", "600");
    await expect.poll(() => app.inMain((main) => main.window().bounds().width)).toBe(700);
    onDisplay("wmctrl", "-i", "-r", id, "-b", "add,maximized_vert,maximized_horz");
    await expect.poll(() => app.inMain((main) => main.window().isMaximized())).toBe(true);
    onDisplay("xdotool", "windowminimize", id);
    await expect.poll(app.events).toContain(`${app.windowId} minimize`);
    await expect.poll(() => app.inMain(({ shell }) => shell.windows.focused()?.id)).toBeUndefined();
    onDisplay("xdotool", "windowactivate", id);
    await expect.poll(app.events).toContain(`${app.windowId} restore`);
    await expect.poll(() => app.inMain(({ shell }) => shell.windows.focused()?.id)).toBe(app.windowId);

    // Hidden while minimized, the window must come back in front and with the focus, not
    // minimized.
    onDisplay("xdotool", "windowminimize", id);
    await expect.poll(() => app.inMain((main) => main.window().isMinimized())).toBe(true);
    await app.inMain((main) => main.window().hide());
    await expect.poll(listed).toBe(false);
    await app.inMain((main) => main.window().show());
    await expect.poll(() => onDisplay("xdotool", "getactivewindow", "getwindowname")).toBe("Shell check");
    await expect.poll(() => app.page.evaluate(() => document.hasFocus())).toBe(true);
  });

  test.runIf(hasScreen)(
    "a right click opens a menu in a text field, and none elsewhere, not even in a frame",
    async () => {
      const app = await borrow();
      await app.inMain((main) => main.window().maximize());
      await expect.poll(() => app.page.evaluate(() => innerWidth)).toBe(1600);
      // The boxes stand side by side, each 400 wide: x = 200 hits the text field, 600 the frame
      // and 1200 the empty page.
      await app.page.evaluate(() => {
        const box = "style='width: 400px; height: 400px'";
        document.body.innerHTML = `<textarea ${box}></textarea><iframe ${box} src=/empty.html></iframe>`;
      });
      // An open menu is a visible top-level window of its own, so it shows as one more line.
      const windows = () =>
        onDisplay("xdotool", "search", "--onlyvisible", "--maxdepth", "1", "--name", "").split("\n");
      const rightClick = (x: number) => onDisplay("xdotool", "mousemove", `${x}`, "200", "click", "3");
      const before = windows();
      // The places without a menu come first, as an open menu would change the count for them.
      for (const x of [1200, 600]) {
        rightClick(x);
        // That nothing appears cannot be polled for, so each click gets a fixed second.
        await sleep(1000);
        expect(windows()).toEqual(before);
      }
      rightClick(200);
      await expect.poll(windows).toHaveLength(before.length + 1);
    },
  );

  test("several opened at once each get their own page, messages and process", async () => {
    const app = await launch({ args: ["--no-window"] });
    await app.inMain((main) => {
      main.open({ query: { n: "1" }, title: "First" });
      // Destroyed in the same call that made it. It still uses up id 2, so the remaining windows
      // are 1 and 3, at places 0 and 1.
      main.open({ query: { n: "never seen" } }).destroy();
      main.open({ query: { n: "3" }, title: "Third", show: false });
    });
    const [first, third] = [app.test.page(0), app.test.page(1)];
    expect(await Promise.all([first, third].map((page) => page.call("api.request", "sender")))).toEqual([
      { windowId: 1, url: "https://app.invalid/index.html?n=1" },
      { windowId: 3, url: "https://app.invalid/index.html?n=3" },
    ]);
    // Without the m flag the pattern covers the whole output, so "First" must be the only window
    // listed; "Third" is hidden.
    if (hasScreen) await expect.poll(() => onDisplay("wmctrl", "-l")).toMatch(/^.* First$/);
    const pids = [await pagePid(app, 0), await pagePid(app, 1)];
    expect(new Set(pids).size).toBe(2);
    for (const pid of pids) expect(commandLineOf(pid)).toContain("--type=renderer");

    await first.close();
    await expect.poll(app.events).toContain("1 closed");
    // With the first window closed, place 0 now belongs to window 3.
    expect(await app.test.page(0).call("api.request", "sender")).toMatchObject({ windowId: 3 });
  });

  test("a closing page's last request goes out, and the browser outlasts its last window", async () => {
    const app = await launch();
    // The request starts while the page is already leaving, and nothing waits for its answer.
    const sayOnLeaving = (words: string) => addEventListener("beforeunload", () => api.request("print", words));
    await app.page.evaluate(sayOnLeaving, "closed");
    await app.inMain((main) => main.window().close());
    await expect.poll(app.events).toContain("1 closed");
    // Opened after the last window closed. The missing "child-gone" then shows that the browser
    // was still there.
    await app.inMain((main) => void main.open());
    await app.page.evaluate(sayOnLeaving, "quit");
    expect((await app.events()).join()).not.toContain("child-gone");
    await app.quit();
    expect(await app.exited).toBe(0);
    // Exact output: each page got its words out, once, by closing and by quitting.
    await expect.poll(app.output).toBe("closed\nquit\n");
    await expect.poll(app.processIds).toEqual([]);
  });

  test("a crashed page, a killed page and a killed browser are told; the next window opens", async () => {
    const app = await launch();
    await app.page.waitFor("h1");
    await app.inMain((main) => void main.connectHelper());
    await app.page.crash();
    // The order of these two is not fixed, so only their presence is checked.
    await expect.poll(app.events).toEqual(expect.arrayContaining(["page-gone 1 crashed", "helper port closed"]));
    // The crashed page comes back in the same window, and requests work again.
    await app.page.reload();
    expect(await app.page.call("api.request", "echo", "back")).toBe("back");

    process.kill(await pagePid(app), "SIGKILL");
    await expect.poll(app.events).toContain("page-gone 1 killed");

    // Chromium's child processes carry a --type= switch, the browser itself does not. The pipe
    // switch tells it from the application's other processes.
    const browser = app
      .processIds()
      .find((pid) => /--remote-debugging-pipe/.test(commandLineOf(pid)) && !/--type=/.test(commandLineOf(pid)));
    process.kill(Number(browser), "SIGKILL");
    await expect.poll(async () => (await app.events()).slice(-2)).toEqual(["1 closed", "child-gone browser killed"]);
    // Opening a window is enough to bring a browser back. The ids go on at 2, so 1 is not used
    // again.
    await app.inMain((main) => void main.open());
    expect(await app.page.call("api.request", "sender")).toMatchObject({ windowId: 2 });
  });

  test.runIf(!hasScreen)("a hung page is told, and so is its recovery", async () => {
    const app = await launch();
    await app.page.hang(12_000);
    await expect.poll(app.events).toContain("1 unresponsive");
    await expect.poll(app.events).toContain("1 responsive");
  });

  test("console lines name their source, dialogs hold nothing up, and a missing page fails to load", async () => {
    const app = await borrow();
    await app.page.evaluate(() => {
      // `confirm` comes back at once with false, which is the last word of the logged line.
      console.info("stores", { count: 2 }, [1], null, confirm("Sure?"));
      api.log("from the bridge");
      // Thrown from a timer, the error is uncaught in the page and does not reject `evaluate`.
      setTimeout(() => JSON.parse("{"));
    });
    await expect
      .poll(() => app.inMain((main) => main.consoleLines))
      .toEqual([
        { level: "info", text: "stores {count: 2} [1] null false", source: "renderer" },
        { level: "warn", text: "from the bridge", source: "bridge" },
        {
          level: "error",
          text: expect.stringMatching(/^Uncaught SyntaxError/),
          stack: expect.stringContaining("JSON.parse"),
          source: "renderer",
        },
      ]);
    // The encoded slash keeps ".." from being resolved as a folder in the URL. The page must fail,
    // with no "finished-loading" or "ready-to-show" beside it.
    const lost = await app.inMain((main) => main.open({ page: "..%2Fbridge.js" }).id);
    await app.test.page(1).waitFor("body");
    expect((await app.events()).filter((event) => event.startsWith(`${lost} `))).toEqual([`${lost} failed-loading`]);
  });
});
