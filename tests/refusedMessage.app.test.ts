/*
 * Sends messages that the app is made to refuse, and checks that the text, and in the first test
 * an attached file, come back to the composer instead of being lost. Both tests launch a signed-in
 * app, make it ready, and run one ordinary chat before the refusal. The fault has to be ordered
 * before the message is sent, and the error on screen is the sign that the refusal has arrived.
 * After that the composer's content is polled until it holds the message.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { chatRequest } from "@korvane/agent-core/testing";
import { expect, test } from "vitest";
import { connect, orderFault, run } from "./chatInWindow.ts";
import { composerContent, focusComposer, MESSAGE_FIELD, sendFromComposer } from "./composerInWindow.ts";
import { type Korvane, launchKorvane } from "./launchKorvane.ts";
import { openPage } from "./navigationInWindow.ts";
import { clickOn, untilShown } from "./onScreen.ts";
import { CARD, chooseInMenu, sessionRow } from "./panelInWindow.ts";

const env = { KORVANE_AGENT_SPEED: "0.1", KORVANE_AGENT_FAULTS: "1" };
const fault = { chat: "chat-request", error: { code: "DISK_FULL", message: "The disk is full" } };

async function makeReady(app: Korvane): Promise<Korvane> {
  await app.page.waitFor(MESSAGE_FIELD);
  await app.page.resize(1920, 900);
  return connect(app);
}

/**
 * The content is compared whole, so an attachment left behind fails a check that names none.
 */
const untilWritten = ({ page }: Korvane, text: string, attachments: string[] = []) =>
  expect.poll(() => composerContent(page)).toEqual({ text, attachments });

async function sendRefused(app: Korvane, text: string): Promise<void> {
  await orderFault(app, fault);
  await sendFromComposer(app.page, text);
  await untilShown(app.page, "The disk is full");
}

test("a refused first message waits for the next new session, also when an archived one is shown before a restart", {
  timeout: 200_000,
}, async () => {
  let app = await makeReady(await launchKorvane({ signIn: true, env }));
  await run(app, chatRequest("compact the lamps"));
  await chooseInMenu(app.page, "compact the lamps", "Archive");
  const table = join(app.home, "库存表.csv");
  writeFileSync(table, "SKU,数量");
  await focusComposer(app.page);
  await app.page.drop(MESSAGE_FIELD, [table]);
  // The drop has to show in the composer first, or the message could be sent without its file.
  await untilWritten(app, "", ["库存表.csv"]);
  await sendRefused(app, "请核对库存");
  await openPage(app.page, "inbox");
  await openPage(app.page, "home");
  await untilShown(app.page, "The disk is full");

  await clickOn(app.page, "Archived");
  await app.page.click(sessionRow("compact the lamps"));
  await untilShown(app.page, "This session is archived.");
  // The restart gives a new app object, so it is connected and sized again, and the check below
  // reads the new window.
  app = await makeReady(await app.restart());
  await untilWritten(app, "请核对库存", ["库存表.csv"]);
});

test("a refused message is back in the composer once a plan has been decided on", async () => {
  const app = await makeReady(await launchKorvane({ signIn: true, env }));
  const { page } = app;
  const { sessionId } = await run(app, chatRequest("compact the lamps"));
  await page.click(sessionRow("compact the lamps"));
  await untilShown(page, "can go on.");
  await sendRefused(app, "And the margin?");
  // Passing the sessionId puts the plan in the session where the message was refused.
  await run(app, chatRequest("prepare the sale", { sessionId, requestedMode: "plan" }));
  await page.click(`${CARD} [data-slot=option]:enabled`);
  await untilShown(page, "Yes, implement this plan");
  await untilWritten(app, "And the margin?");
});
