import { chatRequest } from "@korvane/agent-core/testing";
import type { TestPage } from "@korvane/shell/testing";
import { expect, test } from "vitest";
import { connect, run } from "./chatInWindow.ts";
import { ASSISTANT, clearComposer, composerContent, MESSAGE_FIELD } from "./composerInWindow.ts";
import { openPage } from "./navigationInWindow.ts";
import { clickOn, untilShown } from "./onScreen.ts";
import { CARD, chooseInMenu, launchWithPanel, sessionRow, THREAD, untilReads } from "./panelInWindow.ts";
import { pressControl } from "./threadInWindow.ts";

const AUTHORIZATION = `${ASSISTANT} [aria-description="Request approval"]`;
const COPY_REPLY = `${THREAD} [aria-label=Dislike] ~ [aria-label=Copy]`;
const TASK_MENU = 'article[data-task]:first-of-type button[aria-label="More actions"]';

/** With keys, one after the other: an input method would find the last field by itself. */
async function typeOn(page: TestPage, text: string): Promise<void> {
  for (const key of text) await page.press(key === " " ? "Space" : key);
}

test("half a message outlives what is done beside it, and whoever uses a control of the chat writes on", async () => {
  const app = await connect(await launchWithPanel({ env: { KORVANE_AGENT_SPEED: "0" } }));
  const { page } = app;
  await page.resize(1920, 900);
  const { sessionId: lamps } = await run(app, chatRequest("compact lamps"));
  for (const name of ["hoses", "pumps"]) await run(app, chatRequest(`compact ${name}`));
  const task = "cron 0 0 29 2 * compact";
  await run(app, chatRequest(task));
  // Each new row moves those below it, and a click meanwhile opens another session.
  await page.waitFor(sessionRow(task));
  const openMenu = async () => {
    await page.click(AUTHORIZATION);
    await page.waitFor("[role=menuitem][data-highlighted], [role=menu]:focus-within");
  };
  await page.click(sessionRow("compact lamps"));
  await page.waitFor(MESSAGE_FIELD);

  const inTheChat: Record<string, () => Promise<unknown>> = {
    "a look at a menu": openMenu,
    "a look at the models": () => page.click(`${ASSISTANT} [aria-label="Select model"]`),
    "a look at the attachments": () => page.click(`${ASSISTANT} [aria-label="Add attachment"]`),
    "a look at the folder": () => clickOn(page, "Workspace folder"),
    "a look at the computer": () => page.click(`${ASSISTANT} [aria-label="Choose where this chat runs"]`),
    "a copy, with the button's tooltip open": async () => {
      await page.movePointer(COPY_REPLY);
      await page.waitFor("[role=tooltip]");
      await page.click(COPY_REPLY);
    },
    "a choice": async () => {
      await openMenu();
      await page.click("[role=menuitem]:first-child");
    },
    // The second press of a double one.
    "a choice by keys": async () => {
      await openMenu();
      for (const key of ["ArrowDown", "ArrowUp", "Enter", "Enter"]) await page.press(key);
    },
    "the open session": () => page.click(sessionRow("compact lamps")),
    "a new name that the agent's end interrupts": async () => {
      await chooseInMenu(page, "compact lamps", "Rename");
      await page.waitFor('input[aria-label="Rename"]:focus');
      await page.evaluate(() => document.querySelector("[data-slot=navigation-rail]")?.setAttribute("data-old", ""));
      process.kill((await page.call("agentAPI.getContextState")).pid, "SIGKILL");
      await page.waitFor("[data-slot=navigation-rail]:not([data-old])");
      await typeOn(page, " and hoses");
      await expect.poll(() => composerContent(page)).toMatchObject({ text: "Half" });
      await page.click(sessionRow("compact lamps"));
    },
  };
  const elsewhere: Record<string, () => Promise<unknown>> = {
    "a session that is archived": () => chooseInMenu(page, "compact hoses", "Archive"),
    "a session that is deleted": async () => {
      await chooseInMenu(page, "compact pumps", "Delete");
      await clickOn(page, "Delete");
      await expect
        .poll(() => page.evaluate(() => document.querySelector("[role=alertdialog], [role=dialog]")))
        .toBeNull();
    },
    "a task that is deleted": async () => {
      await openPage(page, "schedule");
      await clickOn(page, "Tasks");
      await page.click(TASK_MENU);
      await clickOn(page, "Delete scheduled task");
      await clickOn(page, "Delete");
      await expect.poll(() => page.evaluate((menu: string) => document.querySelector(menu), TASK_MENU)).toBeNull();
      await page.press("Enter");
    },
  };
  for (const [steps, ending] of [
    [inTheChat, " now"],
    [elsewhere, ""],
  ] as const) {
    for (const [what, step] of Object.entries(steps)) {
      await clearComposer(page);
      await page.type("Half");
      await step();
      await typeOn(page, " now");
      await expect.poll(() => composerContent(page), { message: what }).toMatchObject({ text: `Half${ending}` });
    }
  }
  // Whoever doesn't look up when a question comes goes on in the message, in view, and answers nothing by Enter.
  await page.click(sessionRow("compact lamps"));
  await clearComposer(page);
  await page.type("Half");
  const asked = await run(app, chatRequest("ask", { sessionId: lamps }));
  await page.waitFor(CARD);
  await typeOn(page, " now");
  await page.press("Enter");
  expect(await composerContent(page)).toMatchObject({ text: "Half now" });
  await clearComposer(page);
  await typeOn(page, "Or now");
  expect(await composerContent(page)).toMatchObject({ text: "Or now" });
  await pressControl(page, "Custom", CARD);
  await page.waitFor(`${CARD} textarea:focus`);
  await typeOn(page, "By ");
  // Back from another session, half an answer goes on at its end.
  await page.click(sessionRow(task));
  await page.waitFor(`${MESSAGE_FIELD}:focus`);
  await page.click(sessionRow("compact lamps"));
  await page.waitFor(`${CARD} textarea:focus`);
  await typeOn(page, "May");
  expect(await page.evaluate(() => (document.activeElement as HTMLTextAreaElement).value)).toBe("By May");
  // What an input method writes is half an answer like any other, and stays out of the message when its question goes.
  await page.type("你");
  await page.evaluate(() => {
    const key = new KeyboardEvent("keydown", { key: "Process", isComposing: true, bubbles: true });
    document.activeElement?.dispatchEvent(key);
  });
  const params = { id: asked.sessionId };
  await page.call("agentAPI.control", { resource: "session", action: "stop", params });
  await page.waitFor(`${ASSISTANT}:not(:has([data-slot=decision-card]))`);
  await page.type("好");
  expect(await composerContent(page)).toMatchObject({ text: "Or now" });

  // The second half of a double click in the list of recent sessions, which has closed, lands on what lies beneath.
  await page.click(sessionRow(task));
  await untilReads(page, `${ASSISTANT} header`, "29 2 *");
  await page.evaluate((button: string) => {
    const click = new MouseEvent("click", { detail: 2, bubbles: true, cancelable: true });
    document.querySelector(button)?.dispatchEvent(click);
  }, `${ASSISTANT} header [aria-label="New session"]`);
  await untilReads(page, `${ASSISTANT} header`, "29 2 *");

  // A button elsewhere that leads to the chat. It moves once the suggestions above it have come.
  await untilShown(page, "Keep an eye on ad spend");
  await clickOn(page, "Create via chat");
  await page.waitFor(`${MESSAGE_FIELD}:focus`);
}, 240_000);
