import { setTimeout as sleep } from "node:timers/promises";
import { chatRequest } from "@korvane/agent-core/testing";
import { checked, nonNegativeInteger, openRecord } from "@korvane/protocol";
import { expect, test } from "vitest";
import { connect, run, snapshot } from "./chatInWindow.ts";
import { openPage } from "./navigationInWindow.ts";
import { clickOn, untilShown } from "./onScreen.ts";
import { launchWithPanel } from "./panelInWindow.ts";
import { pressControl } from "./threadInWindow.ts";

const PAGE = "[data-slot=schedule-page]";
const EDITOR = "[data-slot=dialog-popup]";

/** How long people take between the two clicks of a double click. */
const BETWEEN_MS = 120;

test("whatever is clicked twice, as many people click everything, happens once", async () => {
  const app = await connect(await launchWithPanel({ env: { KORVANE_AGENT_SPEED: "0" } }));
  const { page } = app;
  const count = async (resource: string, params = {}) => {
    const answer = await page.call("agentAPI.control", { resource, action: "list", params });
    return checked(openRecord({ data: openRecord({ total: nonNegativeInteger }) }), answer).data.total;
  };
  const counts = async () => ({ sessions: await count("session"), tasks: await count("cronTask") });

  /** Clicks again where the pointer is, whatever lies there by now, and waits for what a second wish would bring. */
  async function twice(click: Promise<void>, pause = BETWEEN_MS): Promise<void> {
    await click;
    await sleep(pause);
    await page.pressPointer();
    await page.releasePointer();
  }
  async function expectMore(before: Awaited<ReturnType<typeof counts>>, sessions: number, tasks: number) {
    const after = { sessions: before.sessions + sessions, tasks: before.tasks + tasks };
    await expect.poll(counts).toEqual(after);
    await sleep(1500);
    expect(await counts()).toEqual(after);
  }

  const waiting: string[] = [];
  for (const input of ["one", "two", "three", "four"])
    waiting.push((await run(app, chatRequest(`approve ${input}`))).sessionId);
  const statuses = () => Promise.all(waiting.map(async (id) => (await snapshot(app, id)).detail.status));
  await openPage(page, "inbox");
  await page.waitFor("[data-slot=inbox-list] li:nth-child(4)");
  // The next message slides under the pointer, sooner or later.
  for (const pause of [BETWEEN_MS, 2 * BETWEEN_MS]) {
    await twice(page.click("[data-slot=inbox-list] li:first-child [aria-label=Ignore]"), pause);
    await sleep(1000);
  }
  expect(await statuses()).toEqual(["waiting", "waiting", "interrupted", "interrupted"]);

  await openPage(page, "schedule");
  let before = await counts();
  await twice(pressControl(page, "Collect new reviews every day", PAGE));
  await expectMore(before, 1, 1);

  before = await counts();
  await twice(clickOn(page, "Create via chat"));
  await expectMore(before, 1, 1);

  before = await counts();
  await page.click(`${PAGE} header button[aria-label="More actions"]`);
  await clickOn(page, "Create manually");
  await page.waitFor(`${EDITOR} input:focus`);
  await page.type("Greeting");
  await page.click(`${EDITOR} [role=textbox][contenteditable]`);
  await page.type("hello");
  await twice(clickOn(page, "Save"));
  await untilShown(page, "Greeting");
  await expectMore(before, 0, 1);

  await clickOn(page, "Tasks");
  const menuOf = 'article[data-task]:first-of-type button[aria-label="More actions"]';
  await page.click(menuOf);
  before = await counts();
  await twice(clickOn(page, "Run now"));
  await expectMore(before, 1, 0);
  before = await counts();
  await page.click(menuOf);
  await clickOn(page, "Delete scheduled task");
  await twice(clickOn(page, "Delete"));
  await expectMore(before, 0, -1);

  await openPage(page, "skills");
  before = await counts();
  await twice(clickOn(page, "New skill"));
  await expectMore(before, 1, 0);

  await page.click('[data-skill="weekly-review"] button[aria-label="Skill Weekly Review"]');
  await page.click('[data-skill-detail="weekly-review"] button[aria-label^="Open actions"]');
  before = await counts();
  await twice(clickOn(page, "Edit in chat"));
  await expectMore(before, 1, 0);
}, 240_000);
