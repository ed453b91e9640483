import { SCENARIO_WORDS } from "@korvane/agent-core/testing";
import type { TestPage } from "@korvane/shell/testing";
import { chunk } from "es-toolkit";
import { expect, test, vi } from "vitest";
import { patiently } from "./chatInWindow.ts";
import { ASSISTANT, clearComposer, composerContent, focusComposer, sendFromComposer } from "./composerInWindow.ts";
import { screenText, untilShown } from "./onScreen.ts";
import { THREAD } from "./panelInWindow.ts";
import { reportedCodes } from "./processWatching.ts";
import { shareKorvane } from "./shareKorvane.ts";
import { expectLastRow, pressControl, reloadAndOpen, threadRows } from "./threadInWindow.ts";

const FAULT_WORDS = ["gap", "epoch", "break", "resync"];

const launch = shareKorvane({ signIn: true, env: { KORVANE_AGENT_FAULTS: "1" } });

/** Two windows on one new session, which begins with a turn that has failed. */
async function launchTwoWindows() {
  const app = await launch();
  await sendFromComposer(app.page, "Fail");
  await untilShown(app.page, "The model could not answer.");
  // The only other window that has a port. Without its query it shows the workbench.
  await app.page.call("browserModeAPI.openTrafficMonitor");
  const second = app.test.page(1);
  await expect.poll(() => second.call("agentAPI.getPortHealth"), patiently).toMatchObject({ connected: true });
  await second.evaluate(() => history.replaceState(null, "", location.pathname));
  for (const page of [app.page, second]) await page.resize(1600, 900);
  await reloadAndOpen(second);
  await untilShown(second, "The model could not answer.");
  return { app, first: app.page, second };
}

/** With each turn's work unfolded, and without the durations, which a window measures by its own clock. */
async function readThread(page: TestPage): Promise<string[]> {
  await page.evaluate((folded: string) => {
    for (const header of document.querySelectorAll<HTMLElement>(folded)) header.click();
  }, `${THREAD} button[aria-label^=Execution][aria-expanded=false]`);
  return (await threadRows(page)).map((row) => row.replace(/ \d+(\.\d+)?m?s\b/g, ""));
}

async function expectSameThread(...pages: [TestPage, TestPage]): Promise<string[]> {
  let rows: string[] = [];
  await vi.waitFor(async () => {
    const [one, other] = await Promise.all(pages.map(readThread));
    expect(other).toEqual(one);
    rows = one ?? [];
  }, patiently);
  return rows;
}

/** Until the turn has ended and all that follows it is there. Allows what it asks for, and skips its questions. */
async function seeThrough(page: TestPage, word: string): Promise<void> {
  if (word === "fail") return untilShown(page, "The model could not answer.");
  if (word === "plan") return untilShown(page, "Yes, implement this plan");
  const goOn = async () => {
    await page.evaluate(() => {
      const buttons = [...document.querySelectorAll<HTMLElement>("[data-slot=decision-card] button:enabled")];
      buttons.find(({ textContent }) => /^(Allow|Skip)/.test(textContent))?.click();
    });
    return (await threadRows(page)).at(-1);
  };
  await expect.poll(goOn, patiently).toContain("Turn this into a checklist");
}

test.each(chunk([...FAULT_WORDS, ...SCENARIO_WORDS.filter((word) => word !== "plan"), "plan"], 6))(
  "%s, %s, %s and others read the same live, in a second window that reloads in mid-answer, and opened anew",
  async (...words) => {
    const { app, first, second } = await launchTwoWindows();
    let rows: string[] = [];
    for (const word of words) {
      await sendFromComposer(first, word);
      await expect.poll(async () => (await threadRows(second)).some((row) => row.startsWith(word))).toBe(true);
      await reloadAndOpen(second);
      await seeThrough(first, word);
      rows = await expectSameThread(first, second);
    }
    await reloadAndOpen(first);
    await expect.poll(() => readThread(first)).toEqual(rows);
    // A page that a busy machine starves for five seconds is reported as well.
    expect(reportedCodes(app).filter((code) => code !== "RENDERER_UNRESPONSIVE")).toEqual([]);
  },
  180_000,
);

/** The days of the last answer to "slow", which must count up from 1 without a hole or a double. */
async function expectDays(page: TestPage, atLeast: number): Promise<number> {
  const readDays = async () =>
    (await threadRows(page))
      .at(-1)
      ?.match(/(?<=Day )\d+(?=:)/g)
      ?.map(Number) ?? [];
  await expect.poll(async () => (await readDays()).length).toBeGreaterThanOrEqual(atLeast);
  const days = await readDays();
  expect(days).toEqual(days.map((_, index) => index + 1));
  return days.length;
}

test("Retry and Stop work from either window, and a killed agent leaves the text so far and takes the next message", async () => {
  const { first, second } = await launchTwoWindows();
  await pressControl(second, "Retry", THREAD);
  for (const page of [first, second]) await expectLastRow(page, /This time it worked\./);
  expect(await screenText(first)).not.toContain("could not answer");

  await sendFromComposer(first, "refuse");
  await untilShown(first, "The agent refused the request");
  await sendFromComposer(first, "slow");
  const beforeReload = await expectDays(first, 3);
  expect((await composerContent(first)).text).toBe("refuse");
  await clearComposer(first);
  await reloadAndOpen(first);
  for (const page of [first, second]) await expectDays(page, beforeReload + 6);
  await focusComposer(first);
  await first.type("Delete the");
  // However slow this machine is, the second click of the pair comes in time.
  await first.evaluate(() => {
    const prolong = () => document.documentElement.style.setProperty("--animate-settle", "settle 1000s");
    addEventListener("click", prolong, { capture: true, once: true });
  });
  await first.click(`${ASSISTANT} button[aria-label="Stop"]`);
  for (const page of [first, second]) await page.waitFor(`${ASSISTANT} button[aria-label="Send"]`);
  await first.pressPointer();
  await first.releasePointer();
  await first.evaluate(() => void document.documentElement.style.removeProperty("--animate-settle"));
  expect((await composerContent(first)).text).toBe("Delete the");
  await clearComposer(first);
  expect(await expectSameThread(first, second)).toEqual([
    expect.stringMatching(/^Fail/),
    expect.stringContaining("This time it worked."),
    expect.stringMatching(/^slow/),
    expect.stringContaining("Day 9:"),
  ]);

  await sendFromComposer(second, "slow");
  await expect.poll(() => threadRows(first)).toHaveLength(6);
  // The agent writes a streaming text to its file a moment after it has sent it.
  await expectDays(first, 12);
  const killed = await agentOf(first);
  await focusComposer(first);
  await first.type("com");
  process.kill(killed.pid, "SIGKILL");
  await untilReplaced(killed, first);
  await expectDays(first, 6);
  await expectSameThread(first, second);
  await sendFromComposer(first, "pact");
  for (const page of [first, second]) await expectLastRow(page, /I condensed our conversation/);

  await untilShown(first, "Turn this into a checklist");
  const hung = await agentOf(first);
  process.kill(hung.pid, "SIGSTOP");
  await sendFromComposer(first, "compact again");
  await expectLastRow(first, /^compact again/);
  process.kill(hung.pid, "SIGKILL");
  await untilReplaced(hung, first);
  // The agent has never read it, so it waits to be sent again.
  await expect.poll(async () => (await composerContent(first)).text, patiently).toBe("compact again");
  await sendFromComposer(first);
  for (const page of [first, second]) await expectLastRow(page, /I condensed our conversation/);

  const crashing = await agentOf(first);
  await sendFromComposer(first, "crash");
  await untilReplaced(crashing, first);
  await expectLastRow(first, /^Cancelled .*Here is what/);
  await expectSameThread(first, second);
}, 180_000);

function agentOf(page: TestPage): Promise<{ pid: number; contextReady: boolean }> {
  return page.call("agentAPI.getContextState");
}

/** The windows go on as they are with the agent that comes back. */
async function untilReplaced(gone: { pid: number }, page: TestPage): Promise<void> {
  const isBack = async () => {
    const { pid, contextReady } = await agentOf(page);
    return contextReady && pid !== gone.pid;
  };
  await expect.poll(isBack, patiently).toBe(true);
}
