/*
 * Works in the signed-in main window: how its columns share the width, what remains usable when
 * one region throws, and where links lead. Each test starts from launchAtWork or the shared
 * launcher and reads widths, tabs and text from the page, polling because drawing lags behind the
 * action. Two tests restart the application to see what it kept. The last one restarts into a copy
 * whose agent is held back, so that links arrive before there is anything to open them with.
 */
import { once } from "node:events";
import { request } from "node:http";
import { text } from "node:stream/consumers";
import { chatRequest } from "@korvane/agent-core/testing";
import type { TestPage } from "@korvane/shell/testing";
import { expect, test } from "vitest";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { connect, run } from "./chatInWindow.ts";
import { MESSAGE_FIELD } from "./composerInWindow.ts";
import type { Korvane } from "./launchKorvane.ts";
import { logOut, openPage, switchCompany } from "./navigationInWindow.ts";
import { clickOn, screenText, untilGone, untilShown } from "./onScreen.ts";
import { shareKorvane } from "./shareKorvane.ts";
import { copyWithSlowAgent } from "./stand-ins/copyWithSlowAgent.ts";

const labelled = (label: string) => `[aria-label="${label}"]`;
const DIVIDER = labelled("Resize workspace and assistant panels");
const LAUNCHER = labelled("Expand assistant");
/**
 * The same for every resize, so that only the width decides the layout.
 */
const HEIGHT = 700;

const launch = shareKorvane({ signIn: true, state: { secureStorage: true } });

async function launchAtWork(): Promise<Korvane> {
  const app = await connect(await launch());
  // The point itself isn't needed; asking for it keeps a test from going on before the columns are
  // drawn.
  await app.page.pointOf(DIVIDER);
  return app;
}

/** Navigation, workspace, divider, assistant and history, as they are drawn. */
async function expectColumns(page: TestPage, widths: number[]): Promise<void> {
  // Runs in the page and takes every direct child of the grid in document order. A hidden column
  // counts as 0 and is not left out.
  const measure = () =>
    [...document.querySelectorAll("[data-slot=workbench-grid] > *")].map((cell) => cell.getBoundingClientRect().width);
  await expect.poll(() => page.evaluate(measure)).toEqual(widths);
}

async function expectTabs(page: TestPage, titles: string[]): Promise<void> {
  const read = () => [...document.querySelectorAll("[data-slot=tab-bar] [role=tab]")].map((tab) => tab.textContent);
  await expect.poll(() => page.evaluate(read)).toEqual(titles);
}

/** Beside the chat, in the narrowest window that people work in, nothing lies beyond a page's right edge. */
async function expectPagesToFit(page: TestPage): Promise<void> {
  // Gives the schedule page a task to show, so that it is not measured empty.
  const task = { name: "Daily check", cron: "0 8 * * *", requestTemplate: { input: "hello" }, modelRef: "auto" };
  const params = { ...task, sessionPolicy: "new_session_per_run" };
  await page.call("agentAPI.control", { resource: "cronTask", action: "create", params });
  await page.resize(960, HEIGHT);
  // Each selector names something that appears with the page's content; measured earlier, a page
  // still empty would seem to fit.
  for (const [place, content] of [
    ["home", "[data-slot=template-gallery]"],
    ["inbox", "[role=tabpanel]:not([hidden]) h1"],
    ["schedule", "[data-slot=schedule-page] [role=tab]"],
    ["settings", "[role=tabpanel]:not([hidden]) h2"],
  ] as const) {
    await openPage(page, place);
    await page.waitFor(content);
    const hiddenPart = () => {
      const { scrollWidth = 0, clientWidth = 0 } = document.querySelector("[data-slot=workspace-sheet]") ?? {};
      return scrollWidth - clientWidth;
    };
    // The place stands on both sides only so that a failure names the page.
    expect([place, await page.evaluate(hiddenPart)]).toEqual([place, 0]);
  }
}

/** The link behind that button of the console's page /links. */
async function linkBehind({ services }: Korvane, label: string): Promise<string> {
  const { host, port, origin } = new URL(services.consoleUrl);
  const headers = { host, origin, "content-type": "application/x-www-form-urlencoded" };
  // Only browsers know where console.localhost is.
  const form = request({ host: "127.0.0.1", port, method: "POST", path: "/links", headers });
  // `end` returns the request, so listening starts in the same expression that sends the form.
  // `once` also rejects on an "error" event.
  const [answer] = await once(form.end(String(new URLSearchParams({ label }))), "response");
  // Takes everything from the scheme up to the closing quote, and gives an empty string when the
  // answer holds no such link.
  const [link = ""] = (await text(answer)).match(/korvane:\/\/[^"]+/) ?? [];
  return link;
}

test("the columns fit every width, and the user's arrangement is back in a wide window and after a restart", async () => {
  const app = await launchAtWork();
  const { page } = app;
  // The expected widths add up to the window's. The workspace keeps at least 680 and the assistant
  // 380, so everything needs 224 + 680 + 1 + 380 + 240 = 1525, and one pixel less drops the
  // history. Below 1285 the navigation shrinks to 60, and below 60 + 680 + 1 + 380 = 1121 the
  // assistant folds away. With room to spare the assistant gets 36 percent of what both share:
  // 0.36 × 1455 is 524 at 1920.
  for (const [width, columns] of [
    [1920, [224, 931, 1, 524, 240]],
    [1525, [224, 680, 1, 380, 240]],
    [1524, [224, 831, 1, 468, 0]],
    [1440, [224, 778, 1, 437, 0]],
    [1284, [60, 783, 1, 440, 0]],
    [1121, [60, 680, 1, 380, 0]],
    [1000, [60, 940, 0, 0, 0]],
  ] satisfies [number, number[]][]) {
    await page.resize(width, HEIGHT);
    await expectColumns(page, columns);
  }

  const launcher = await page.pointOf(LAUNCHER);
  // Pulled sideways as well, but only the height may change: the launcher stays at its edge.
  await page.drag(LAUNCHER, { x: launcher.x - 300, y: launcher.y + 200 });
  expect(await page.pointOf(LAUNCHER)).toEqual({ x: launcher.x, y: launcher.y + 200 });
  // Measured from the first position, this is just 4 pixels left and down of where the launcher
  // now is. So short a drag counts as a click and opens the assistant.
  await page.drag(LAUNCHER, { x: launcher.x - 4, y: launcher.y + 204 });
  // The assistant stays whole, and the workspace gives way.
  await expectColumns(page, [60, 560, 0, 380, 0]);
  await page.waitFor(`${MESSAGE_FIELD}:focus`);
  await expectPagesToFit(page);

  await page.resize(1600, HEIGHT);
  await expectColumns(page, [224, 726, 1, 409, 240]);
  expect(await accessibilityFaults(page)).toEqual([]);
  await page.click(labelled("Hide assistant history"));
  // Would leave the workspace far less than its minimum, so it stops at 680 and the assistant
  // takes the remaining 695.
  await page.drag(DIVIDER, { x: 100, y: 300 });
  await expectColumns(page, [224, 680, 1, 695, 0]);
  // The navigation ends at 224, so a divider at 1024 makes the workspace 800 wide, which is the
  // width expected after the restart.
  await page.drag(DIVIDER, { x: 1024, y: 300 });
  // Moves on after the release. A divider still following the pointer would make the workspace 876
  // wide.
  await page.movePointer({ x: 1100, y: 300 });

  const next = await app.restart();
  await next.page.pointOf(DIVIDER);
  await next.page.resize(1600, HEIGHT);
  await expectColumns(next.page, [224, 800, 1, 575, 0]);
});

test("a region that throws offers Retry while the others work on", async () => {
  const app = await launchAtWork();
  const { page } = app;
  // With the columns and tabs that a company begins with.
  await switchCompany(page, "Beta Trading");
  await page.resize(1600, HEIGHT);
  // Only the assistant reads the file pickers while it is drawn.
  await page.evaluate(() => {
    // Holds the real object before the property is replaced. The getter throws, because "broken"
    // isn't JSON, until the page has `isMended`.
    const { dialog } = window.desktopAPI;
    const get = () => ("isMended" in window ? dialog : JSON.parse("broken"));
    Object.defineProperty(window.desktopAPI, "dialog", { get });
  });
  // Makes the assistant draw again and so run into the getter.
  await page.click(labelled("Hide assistant history"));
  await untilShown(page, "Assistant is unavailable");
  await expect.poll(() => JSON.stringify(app.log())).toContain("workbench-assistant");

  await app.test.emit("open-url", await linkBehind(app, "Inbox"));
  await expectTabs(page, ["Inbox"]);
  await page.click(labelled("Collapse navigation"));
  await expectColumns(page, [60, 985, 1, 554, 0]);
  // Exactly one message: the fault must not spread to a second region.
  expect((await screenText(page)).match(/is unavailable/g)).toHaveLength(1);

  // Has to come before Retry, or the region would throw again. `void` keeps the assigned `window`
  // from becoming the result, which would have to be sent out of the page.
  await page.evaluate(() => void Object.assign(window, { isMended: true }));
  await clickOn(page, "Retry");
  await untilGone(page, "is unavailable");
});

test("a link opens after sign-in, and one that starts the application waits for a slow agent", async () => {
  const app = await launch();
  const forwarded = () => app.log().filter(({ message }) => message.includes("deep link forwarded"));
  // The log may already hold such lines from before this test, so the count below starts from
  // here.
  const earlier = forwarded();
  await logOut(app.page);
  // Somebody who has no tabs yet.
  app.services.patchState({ visitor: { account: "a2", company: "c1" } });
  await untilShown(app.page, "Sign in");
  await app.page.heard("desktopAPI.onDeepLink");
  for (const label of ["Skills", "Inbox", "An unknown page"])
    await app.test.emit("open-url", await linkBehind(app, label));
  // All three must have reached the page before the sign-in, or the test wouldn't show that they
  // were kept.
  await expect.poll(() => app.page.heard("desktopAPI.onDeepLink")).toHaveLength(3);
  await clickOn(app.page, "Sign in");
  await expectTabs(app.page, ["Inbox"]);
  const { sessionId } = await run(await connect(app), chatRequest("Count the lanterns"));

  const { mainScript, letAgentStart } = copyWithSlowAgent();
  const next = await app.restart({ mainScript, args: [await linkBehind(app, "Settings")] });
  await next.page.waitFor(labelled("Workspace"));
  await next.test.emit("open-url", `korvane://conversation?sessionId=${sessionId}`);
  // Three links before the sign-in, the one in the arguments and the conversation make five. Only
  // when all have been forwarded does the empty tab bar below show that they are waiting.
  await expect.poll(forwarded).toHaveLength(earlier.length + 5);
  await expectTabs(next.page, []);

  letAgentStart();
  await expectTabs(next.page, ["Inbox", "Settings"]);
  const chosen = (selector: string) => document.querySelector(selector)?.textContent;
  // "Inbox" is the tab from before the restart; "Settings" came by link and therefore is the
  // chosen one.
  expect(await next.page.evaluate(chosen, '[aria-label="Workspace"] [role=tab][aria-selected=true]')).toBe("Settings");
  await expect
    .poll(() => next.page.evaluate(chosen, '[aria-label="Assistant history"] [aria-current]'))
    .toContain("Count the lanterns");
  // Its build goes with this test.
  await next.quit();
});
