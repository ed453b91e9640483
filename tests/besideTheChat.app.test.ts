import { chatRequest } from "@korvane/agent-core/testing";
import type { TestPage } from "@korvane/shell/testing";
import { expect, test } from "vitest";
import { connect, envelopes, run } from "./chatInWindow.ts";
import { ASSISTANT, clearComposer, composerContent, MESSAGE_FIELD } from "./composerInWindow.ts";
import { openPage } from "./navigationInWindow.ts";
import { clickOn, untilShown } from "./onScreen.ts";
import { CARD, chooseInMenu, launchWithPanel, sendInNewSession, sessionRow } from "./panelInWindow.ts";
import { pressControl } from "./threadInWindow.ts";

const AUTHORIZATION = `${ASSISTANT} [aria-description="Request approval"]`;
const TASK_MENU = 'article[data-task]:first-of-type button[aria-label="More actions"]';

/** With keys, one after the other: an input method would find the last field by itself. */
async function typeOn(page: TestPage, text: string): Promise<void> {
  for (const key of text) await page.press(key === " " ? "Space" : key);
}

test("half a message outlives what is done beside it, and whoever uses a control of the chat writes on", async () => {
  const app = await connect(await launchWithPanel({ env: { KORVANE_AGENT_SPEED: "0" } }));
  const { page } = app;
  await page.resize(1920, 900);
  for (const name of ["lamps", "hoses", "pumps"]) await run(app, chatRequest(`compact ${name}`));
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
  // What an input method writes is half an answer like any other, and stays out of the message when its question goes.
  await sendInNewSession(page, "ask");
  await page.waitFor(CARD);
  await pressControl(page, "Custom", CARD);
  await page.waitFor(`${CARD} textarea:focus`);
  await page.type("你");
  await page.evaluate(() => {
    const key = new KeyboardEvent("keydown", { key: "Process", isComposing: true, bubbles: true });
    document.activeElement?.dispatchEvent(key);
  });
  const asked = (await envelopes(app)).findLast(({ event }) => event.type === "WAITING_REQUESTED");
  const params = { id: asked?.sessionId };
  await page.call("agentAPI.control", { resource: "session", action: "stop", params });
  await page.waitFor(MESSAGE_FIELD);
  await page.type("好");
  expect(await composerContent(page)).toMatchObject({ text: "" });

  // A button elsewhere that leads to the chat. It moves once the suggestions above it have come.
  await untilShown(page, "Keep an eye on ad spend");
  await clickOn(page, "Create via chat");
  await page.waitFor(`${MESSAGE_FIELD}:focus`);
}, 240_000);
