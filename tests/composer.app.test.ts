/*
 * Writes in the composer of a running app and follows the text to where it ends up: in the agent's
 * session, in the stored draft or back in the composer after a restart. Files are made in the
 * app's home, and the system's file dialogs are answered ahead of the click that opens them. The
 * window, the agent's snapshot and the draft store are read separately, since they may rightly
 * differ, as with a refused message. Typing and saving take their time, so most checks poll.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { isLastWord } from "@korvane/agent-core/testing";
import { PNG } from "pngjs";
import { expect, test } from "vitest";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { connect, envelopes, orderFault, snapshot, until } from "./chatInWindow.ts";
import { ASSISTANT, composerContent, focusComposer, MESSAGE_FIELD, sendFromComposer } from "./composerInWindow.ts";
import { ANN } from "./expectEverybodyOn.ts";
import type { Korvane } from "./launchKorvane.ts";
import { clickOn, untilShown } from "./onScreen.ts";
import { shareKorvane } from "./shareKorvane.ts";

const launch = shareKorvane({ signIn: true, state: { secureStorage: true }, env: { KORVANE_AGENT_FAULTS: "1" } });

/**
 * The name may include folders, which are made first. Without content a file holds its own name,
 * so it is never empty.
 */
function writeFile({ home }: Korvane, name: string, content: string | Buffer = name): string {
  const path = join(home, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
  return path;
}

/**
 * Compares the whole content: with no attachments given there must be none. A missing composer has
 * no text at all, so even "" waits until one is there.
 */
const untilComposerShows = ({ page }: Korvane, text: string, attachments: string[] = []) =>
  expect.poll(() => composerContent(page)).toEqual({ text, attachments });

/** Runs in the page. However slow the machine is, only the quit itself can then save what is typed. */
function stopTimers(): void {
  // The original is kept, as the replacement calls it. Work with a delay is dropped and gets the
  // id 0, work without one still runs: a save after 500 ms never happens, a callback after 0 ms
  // does.
  const start = window.setTimeout;
  Object.assign(window, { setTimeout: (work: () => void, ms = 0) => (ms > 0 ? 0 : start(work)) });
}

async function userMessages(app: Korvane, sessionId: string) {
  return (await snapshot(app, sessionId)).messages.filter(({ role }) => role === "user");
}

test("a message to a retired model stays, says why, and goes out with Auto", async () => {
  const app = await connect(await launch());
  const { page } = app;
  const picker = `${ASSISTANT} [role=combobox][aria-label="Select model"]`;
  const listedModels = () => page.evaluate(() => document.querySelector("[role=listbox]")?.textContent);
  await focusComposer(page);
  await page.click(picker);
  await page.click("[role=listbox] [role=option]:nth-child(3)");
  await page.waitFor(`${picker}[title="Korvane Swift"]`);
  await untilShown(page, "Switching models");

  // Opening the list reads it again, as the page does by itself every five minutes.
  await orderFault(app, { unlistModel: "korvane-swift" });
  await page.click(picker);
  // Behind "task" the list must name Steady and no longer Swift. The poll bridges the time in
  // which the old list is still shown.
  await expect.poll(listedModels).toMatch(/task(?!.*Swift).*Steady/);
  expect(await accessibilityFaults(page)).toEqual([]);
  await page.press("Escape");

  await sendFromComposer(page, "Hello");
  await untilShown(page, "Your selected model is being retired. We switched you to “Auto”.");
  await untilComposerShows(app, "Hello");
  // Nothing has come from the agent, so the message was held back and no turn began.
  expect(await envelopes(app)).toEqual([]);

  // No text is added: what goes out is the "Hello" that stayed.
  await sendFromComposer(page);
  const { sessionId } = await until(app, isLastWord);
  expect((await snapshot(app, sessionId)).detail).toMatchObject({ status: "completed", model: { modelRef: "auto" } });
  await untilComposerShows(app, "");
});

test("an earlier attachment named with @ keeps its path, and what follows the first message is its session's draft", async () => {
  const app = await connect(await launch());
  const { page } = app;
  const path = writeFile(app, "prices.csv");
  await focusComposer(page);
  await app.test.answer("open", [path]);
  await page.click(`${ASSISTANT} button[aria-label="Add attachment"]`);
  await clickOn(page, "Add files");
  await untilComposerShows(app, "", ["prices.csv"]);
  // The focus has to return from the file dialog by itself. sendFromComposer clicks the field and
  // would hide its loss.
  await page.waitFor(`${MESSAGE_FIELD}:focus`);
  await sendFromComposer(page, "Send these to ann@example.com");
  // Typed straight after sending, when the session may not have its id yet. The draft must end up
  // under the session, with nothing left under "new".
  await page.type("Compare ");
  const { sessionId } = await until(app, isLastWord);
  const storedText = async (draftKey: string) =>
    (await page.call("chatComposerDraftAPI.load", { scope: ANN, draftKey }))?.text;
  await expect
    .poll(() => Promise.all([`session:${sessionId}`, "new"].map(storedText)))
    .toEqual(["Compare ", undefined]);

  await page.type("@");
  await page.waitFor(`${ASSISTANT} [role=tabpanel] button`);
  await page.press("ArrowDown");
  // With the suggestions open, Enter picks one and doesn't send.
  await page.press("Enter");
  await sendFromComposer(page, " with last week");
  await expect
    .poll(() => userMessages(app, sessionId))
    .toMatchObject([
      { parts: [{ text: "Send these to ann@example.com" }, { filePath: path }] },
      {
        parts: [
          { text: expect.stringMatching(/^Compare @input:\S+ with last week$/) },
          { locatorType: "inputFileId", filePath: path },
        ],
      },
    ]);
  // One entry, although both messages carry the file: a second would fail, since toMatchObject
  // compares the length of arrays too.
  expect(await page.call("agentAPI.chat.getContextStrip", sessionId)).toMatchObject({
    inputFiles: [{ filePath: path }],
  });

  // A refused message is on screen, not in the composer, and yet outlives a crash.
  await sendFromComposer(page, "refuse");
  await untilShown(page, "The agent refused the request");
  await focusComposer(page);
  await page.type("And the margin?");
  await untilComposerShows(app, "And the margin?");
  // The stored draft puts the refused text before the new one. It must be on disk before the kill,
  // which leaves no time for saving.
  await expect.poll(() => storedText(`session:${sessionId}`)).toMatch(/^refuse\s+And the margin\?$/);
  process.kill(await app.mainPid(), "SIGKILL");
  await app.exited;
  const next = await app.launchAgain();
  await next.page.waitFor(MESSAGE_FIELD);
  await next.page.resize(1920, 900);
  // The new start opens on an empty composer. The draft belongs to its session and shows only when
  // that is picked.
  await untilComposerShows(next, "");
  await next.page.click('nav[aria-label=Sessions] button[title^="Send these"]');
  // The composer's text is read without the breaks between its paragraphs, so the two join up
  // here, while the stored draft has white space between them.
  await untilComposerShows(next, "refuseAnd the margin?");
});

test("a sentence with a skill, a project file and five attachments outlives a quit, and each company has its own", async () => {
  const app = await launch();
  const { page } = app;
  await focusComposer(page);
  await page.type("Acme 的草稿");
  await page.call("authAPI.switchCompany", { companyId: "c2" });
  await untilShown(page, "Beta");
  await untilComposerShows(app, "");

  // The dialog is answered with the folder around the file, which becomes the project.
  await app.test.answer("open", [dirname(writeFile(app, "庭院灯/库存表.csv"))]);
  await page.click(MESSAGE_FIELD);
  await clickOn(page, "Workspace folder");
  await clickOn(page, "New Project");
  await untilShown(page, "庭院灯");
  await focusComposer(page);
  await page.type("请用/");
  await page.waitFor(`${ASSISTANT} [aria-label="Built-in"] [aria-current]`);
  await page.press("Enter");
  await page.type("核对@");
  await page.type("库存");
  await clickOn(page, "库存表.csv");

  const dropped = ["一月.xlsx", "二月.xlsx", "合同.pdf", "notes.txt"];
  await page.drop(
    MESSAGE_FIELD,
    dropped.map((name) => writeFile(app, name)),
  );
  await expect.poll(() => composerContent(page)).toMatchObject({ attachments: dropped });
  // Goes by way of the clipboard, so the attachment is called image.png and not photo.png. The
  // width of 8 is looked for again after the restart.
  await page.call(
    "filePreviewAPI.copyImage",
    writeFile(app, "photo.png", PNG.sync.write(new PNG({ width: 8, height: 8 }))),
  );
  await page.press("Control+v");
  // Four dropped files and the pasted picture make five, the most that is allowed, so the next one
  // must be refused.
  const attachments = [...dropped, "image.png"];
  await expect.poll(() => composerContent(page)).toMatchObject({ attachments });
  expect(await accessibilityFaults(page, ASSISTANT)).toEqual([]);
  await page.drop(MESSAGE_FIELD, [writeFile(app, "sixth.csv")]);
  await untilShown(page, "You can add up to 5 attachments.");

  const { text } = await composerContent(page);
  // The skill stands between "/" and the next word under a name that isn't fixed here. The text as
  // read is kept for the comparisons after the restart.
  expect(text).toMatch(/^请用\/\S+核对库存表\.csv$/);
  await page.evaluate(stopTimers);
  await page.type("，列出缺货的商品");
  const next = await app.restart();
  await untilComposerShows(next, `${text}，列出缺货的商品`, attachments);

  // A picture that can't be loaded has a natural width of 0, so 8 shows that its content was kept
  // and not only its name.
  const thumbnailWidth = () => document.querySelector<HTMLImageElement>('[title="image.png"] img')?.naturalWidth;
  await expect.poll(() => next.page.evaluate(thumbnailWidth)).toBe(8);

  // They are chips again, not text: each goes as a whole, with the second Backspace.
  await focusComposer(next.page);
  // One press for each of the eight characters brings the cursor right behind the file's chip.
  for (const _ of "，列出缺货的商品") await next.page.press("Backspace");
  await next.page.press("Backspace");
  await untilComposerShows(next, `${text}`, attachments);
  await next.page.press("Backspace");
  await untilComposerShows(next, `${text}`.replace("库存表.csv", ""), attachments);

  await next.page.call("authAPI.switchCompany", { companyId: "c1" });
  // The draft typed before the switch has outlived both the other company's work and the restart.
  await untilComposerShows(next, "Acme 的草稿");
});

test("in one's own message, a pasted price and the stock beside it stay apart", async () => {
  const { page } = await launch();
  await sendFromComposer(page, "Lamp\t29.9\t0");
  // Runs in the page and measures the words themselves, since several can share one text node and
  // then have no element of their own.
  const readGap = (thread: string) => {
    const texts = document.createTreeWalker(document.querySelector(`${thread} p`) ?? document, NodeFilter.SHOW_TEXT);
    const places: Record<string, DOMRect> = {};
    for (let text = texts.nextNode(); text; text = texts.nextNode()) {
      // Splits at the tabs and keeps each word's offset: "Lamp\t29.9\t0" in one node gives Lamp at
      // 0, 29.9 at 5 and 0 at 10.
      for (const { index, 0: word } of String(text.nodeValue).matchAll(/[^\t]+/g)) {
        const range = document.createRange();
        range.setStart(text, index);
        range.setEnd(text, index + word.length);
        places[word] = range.getBoundingClientRect();
      }
    }
    // The key 0 is the word "0", the stock, and not the first entry. While a word is missing the
    // result is NaN, which isn't greater than 10, so the poll goes on.
    return Number(places[0]?.left) - Number(places["29.9"]?.right);
  };
  await untilShown(page, "Lamp");
  await expect.poll(() => page.evaluate(readGap, "[data-slot=thread]")).toBeGreaterThan(10);
});
