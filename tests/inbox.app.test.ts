/*
 * Takes one signed-in application through the inbox in a single long test. Messages come from
 * sessions that are started beside the page; the page loads them after a failure, then puts one
 * off, ignores, answers and analyzes others, and searches. Results are read on both sides, from
 * the rows in the window and from the status of the sessions. The steps build on each other, and
 * the expected number of rows goes from 5 to 4 and back to 5.
 */
import { chatRequest } from "@korvane/agent-core/testing";
import { expect, test } from "vitest";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { connect, orderFault, run, snapshot } from "./chatInWindow.ts";
import { composerContent } from "./composerInWindow.ts";
import { launchKorvane } from "./launchKorvane.ts";
import { openPage } from "./navigationInWindow.ts";
import { clickOn, screenText, untilGone, untilShown } from "./onScreen.ts";
import { CARD } from "./panelInWindow.ts";

const LIST = "[data-slot=inbox-list]";

test("what waits in other sessions is answered, put off, ignored and analyzed from the inbox", {
  timeout: 180_000,
}, async () => {
  const env = { KORVANE_AGENT_SPEED: "0", KORVANE_AGENT_FAULTS: "1" };
  const app = await connect(await launchKorvane({ signIn: true, env }));
  const { page } = app;
  const begin = async (input: string) => (await run(app, chatRequest(input))).sessionId;
  const statusOf = async (sessionId: string) => (await snapshot(app, sessionId)).detail.status;
  // Each row is read as its status followed by its text, such as "pending ... Your answer is
  // needed", so one pattern can check both.
  const rows = () =>
    page.evaluate(
      (list: string) =>
        [...document.querySelectorAll<HTMLElement>(`${list} li`)].map(
          ({ dataset, textContent }) => `${dataset.status} ${textContent}`,
        ),
      LIST,
    );
  /** The first row that holds the text. */
  async function row(text: string): Promise<string> {
    await expect.poll(async () => (await rows()).join()).toContain(text);
    // Counts from 1, while findIndex counts from 0. The selector names a place and not a message,
    // so it holds only until the list changes and is made anew before each click. Had the row gone
    // since the poll, it would be nth-child(0), which matches nothing.
    return `${LIST} li:nth-child(${(await rows()).findIndex((it) => it.includes(text)) + 1})`;
  }

  await page.pointOf("[data-nav-item=inbox]");
  await page.resize(1440, 900);
  // Four sessions lead to the five messages that the navigation and the list show below.
  const [asking, ignored] = [await begin("ask first"), await begin("approve second")];
  for (const input of ["fail third", "alert fourth"]) await begin(input);
  await expect
    .poll(() => page.evaluate(() => document.querySelector("[data-nav-item=inbox]")?.textContent))
    .toContain("5");

  // The tray reads the list too, so more readings are refused than the page makes; the rest are used up below.
  for (let count = 0; count < 20; count++)
    await orderFault(app, { control: "inbox.list", error: { code: "INTERNAL_ERROR", message: "No" } });
  await openPage(page, "inbox");
  await untilShown(page, "The inbox couldn't be loaded");
  // A list that failed to load must not pass for an empty one.
  expect(await screenText(page)).not.toContain("No messages");
  await expect
    .poll(() => page.call("agentAPI.control", { resource: "inbox", action: "list", params: {} }))
    .toMatchObject({ ok: true });
  await clickOn(page, "Retry");
  await expect.poll(rows).toHaveLength(5);
  expect(await accessibilityFaults(page, '[aria-label="Workspace"]')).toEqual([]);

  await page.click(`${await row("Your answer is needed")} [aria-label="Handle later"]`);
  await expect.poll(rows).toContainEqual(expect.stringMatching(/^pending .*Your answer is needed/));

  await page.click(`${await row("Your approval is needed")} [role=checkbox]`);
  await clickOn(page, "Ignore");
  await untilShown(page, "1 message is waiting for your intervention");
  // Ignore only asks at first. The session goes on waiting until Confirm, which interrupts it and
  // takes the row away.
  expect(await statusOf(ignored)).toBe("waiting");
  await clickOn(page, "Confirm");
  await expect.poll(() => statusOf(ignored)).toBe("interrupted");
  await expect.poll(rows).toHaveLength(4);

  await begin("fail fifth");
  await untilShown(page, "1 new message");
  // A message that arrives while the list is open is announced and not put in. The rows stay at 4
  // until the notice is clicked, so none moves under the pointer.
  expect(await rows()).toHaveLength(4);
  await clickOn(page, "1 new message");
  await expect.poll(rows).toHaveLength(5);

  await page.click(`${await row("Your answer is needed")} p + div > button`);
  // Skipping the question is enough for the session to end as completed, and the message leaves
  // the list.
  await page.click(`${CARD} button[aria-label^="Skip"]`);
  await expect.poll(() => statusOf(asking)).toBe("completed");
  await untilGone(page, "Your answer is needed");

  await page.click(`${await row("Analyze")} p + div > button`);
  // The prompt is written into the composer and left there.
  await expect.poll(async () => (await composerContent(page)).text).toMatch(/^Please continue analyzing this anomaly/);

  await clickOn(page, "All");
  await page.click('input[placeholder="Search messages"]');
  // Capitals find "approve second" as well. Under "All" the ignored message is listed again, now
  // as processed.
  await page.type("SECOND");
  await expect.poll(rows).toEqual([expect.stringMatching(/^processed .*Your approval is needed/)]);
  await page.click('[role=combobox][aria-label="Time"]');
  await page.click("[role=option]:last-child");
  await page.waitFor('[role=dialog][aria-label="Custom"]');
});
