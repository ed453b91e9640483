/*
 * Checks the test tools themselves against a real application: starting it, driving its window,
 * following it through a relaunch and clearing up after it. Most tests get the application from
 * `launch`; the last calls `launchApp` directly, with a path that doesn't exist. Those about
 * endings note the process ids while everything runs, because only such a list can show later that
 * nothing is left alive.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { killAll, launchApp } from "../../testing/index.ts";
import { isAlive } from "../../testing/real/processFamily.ts";
import type { Api } from "./bridge.fixture.ts";
import { useCheckApp } from "./useCheckApp.fixture.ts";

declare const api: Api;

const { launch } = useCheckApp();

function temporaryHome(): string {
  const home = mkdtempSync(join(tmpdir(), "shell-home-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  return home;
}

test("a test's steps wait for a late window, and drive it as a user does", async () => {
  const app = await launch({ args: ["--no-window"] });
  // `void` keeps the timer object out of the answer, which has to be encoded. The window opens a
  // second later, so the next step has to wait for it.
  await app.inMain((main) => void setTimeout(() => main.open(), 1000));
  await app.page.evaluate(() => {
    setTimeout(() => {
      // The form comes 200 ms late and 3000 pixels down, so the click has to wait for the input
      // and scroll to it.
      document.body.innerHTML = '<div style="height: 3000px"></div><form><input></form>';
      addEventListener("submit", (event) => {
        event.preventDefault();
        // The template reads the input's value before the assignment removes the input.
        document.body.innerHTML = `<output>${document.querySelector("input")?.value}</output>`;
      });
    }, 200);
  });
  await app.page.click("input");
  await app.page.type("old");
  // Selecting everything makes the next typing replace "old".
  await app.page.press("Control+a");
  await app.page.type("店铺 x");
  // "店铺 x" loses its x, gets an A and is submitted, which leaves "店铺 A" in the output.
  for (const key of ["Backspace", "A", "Enter"]) await app.page.press(key);
  await app.page.waitFor("output");
  expect(await app.page.evaluate(() => document.body.textContent)).toBe("店铺 A");
  const picture = join(app.home, "shots/page.png");
  await app.page.screenshot(picture);
  expect(existsSync(picture)).toBe(true);
});

test("a test sizes the window, drags, and presses the pointer's other buttons", async () => {
  const { page } = await launch();
  await page.resize(910, 640);
  await page.evaluate(() => {
    // The paragraph covers the whole window, so its middle is the window's: 910 by 640 gives
    // 455,320.
    document.body.innerHTML = '<p style="position: fixed; margin: 0; inset: 0"></p>';
    for (const type of ["pointerdown", "pointerup", "auxclick", "contextmenu"] as const) {
      addEventListener(type, ({ button, x, y }) => document.body.append(`${type} ${button} at ${x},${y};`));
    }
    // Only moves with the main button held leave a dot. The pattern below wants at least two
    // between press and release, so a jump straight to the end would fail.
    addEventListener("pointermove", ({ buttons }) => buttons === 1 && document.body.append("."));
  });
  await page.drag("p", { x: 55, y: 20 });
  await page.click("p", "middle");
  await page.click("p", "right");
  const seen = await page.evaluate(() => document.body.textContent);
  expect(seen).toMatch(/^pointerdown 0 at 455,320;\.{2,}pointerup 0 at 55,20;.*auxclick 1.*contextmenu 2/);
});

test("in the same home, keyring and local storage are still there", async () => {
  const home = temporaryHome();
  const first = await launch({ home });
  const secret = await first.inMain(({ shell }) => shell.secureStorage.encrypt("token"));
  await first.page.evaluate(() => localStorage.setItem("draft", "kept"));
  // The first application has ended before the second starts, so both values have to come from the
  // home folder and not from memory.
  await first.quit();

  const second = await launch({ home });
  expect(await second.page.evaluate(() => localStorage.getItem("draft"))).toBe("kept");
  // Another process decrypts what the first one encrypted, which works only if the key has
  // outlived it.
  expect(await second.inMain(({ shell }, bytes) => shell.secureStorage.decrypt(bytes), secret)).toBe("token");
});

test("the control follows a relaunch, and stop leaves nothing behind", async () => {
  const app = await launch();
  await app.page.waitFor("h1");
  await app.inMain(({ shell }) => {
    shell.app.relaunch([shell.app.path("app")]);
    // The delay lets this step's answer go out before the process that sends it ends.
    setTimeout(() => shell.app.quit(), 50);
  });
  await app.exited;
  expect(await app.page.call("api.request", "echo", "again")).toBe("again");
  // `app.process` is still the first process, while `mainPid` gives the one that took over.
  expect(await app.mainPid()).not.toBe(app.process.pid);
  // Noted before `stop`, after which there would be nothing left to list.
  const running = app.processIds();
  await app.stop();
  expect([running.filter(isAlive), existsSync(app.home)]).toEqual([[], false]);
});

test("when the main process is killed, browser and helper end by themselves, and a waiting step says so", async () => {
  const app = await launch();
  await app.page.waitFor("h1");
  // `void` again: the helper object isn't something to send back as an answer.
  await app.inMain((main) => void main.connectHelper());
  const running = app.processIds();
  // Makes sure that the list holds the browser's processes and the helper. With a shorter one the
  // check after the kill would prove little.
  expect(running.length).toBeGreaterThan(4);
  app.process.kill("SIGKILL");
  await expect.poll(() => running.filter(isAlive)).toEqual([]);
  await expect(app.page.waitFor("h1")).rejects.toThrow("The application has ended (SIGKILL)");
});

test("a helper and a page that are stuck in endless loops end with a killed main process too", async () => {
  const app = await launch();
  await app.page.waitFor("h1");
  await app.inMain((main) => void main.connectHelper());
  // Ends with the helper's first message, "hanging", which it posts right before its endless loop.
  // From here on it can't react to a closed port.
  await app.page.evaluate(() => new Promise((resolve) => api.openPort(resolve, () => {}).then((post) => post("hang"))));
  await app.page.hang(60_000);
  const running = app.processIds();
  // If the test fails, the looping processes would otherwise go on after it.
  onTestFinished(() => killAll(() => running));
  app.process.kill("SIGKILL");
  await expect.poll(() => running.filter(isAlive)).toEqual([]);
});

test("a lock that a browser left under another host name doesn't keep the window from opening", async () => {
  const home = temporaryHome();
  const profile = join(home, ".config/ShellCheck/shell-profile");
  mkdirSync(profile, { recursive: true });
  // Chromium's lock is a symbolic link that names a host and a process id. The id here is this
  // test's own, so it belongs to a living process, and only the host name tells that the lock is
  // stale.
  symlinkSync(`former-name-${process.pid}`, join(profile, "SingletonLock"));
  const app = await launch({ home });
  expect(await app.page.call("api.request", "echo", "open")).toBe("open");
});

test("when the browser can't start, the window fails and closes, and the output says why", async () => {
  // No X server runs on this display, so the browser ends before it has a window.
  const app = await launch({ display: ":54321" });
  await expect.poll(app.events).toEqual(expect.arrayContaining(["1 failed-loading", "1 closed"]));
  // The `s` flag lets the pattern span lines, as the reason comes somewhere after the shell's own
  // message.
  expect(app.output()).toMatch(/Chromium opened no window.*Missing X server/s);
});

test("an application that can't start fails the first step with its output", async () => {
  // The launch itself succeeds even without a file to run. The failure shows in the first step
  // that waits for the page.
  const app = await launchApp("/nowhere/main.js");
  onTestFinished(() => app.stop());
  await expect(app.test.page().waitFor("body")).rejects.toThrow("Cannot find module");
});
