/*
 * Holds whole conversations with the scripted agent and reads them as rows of the thread, in both
 * languages. What a turn looks like live is compared with the same turn after a reload, so the
 * window's own account and the saved session must agree. A quick agent serves the tests that look
 * at finished turns, a slow one those that must catch an answer on its way. Expected texts come
 * from the application's own translations where it has them, and are spelled out where the
 * scripted agent speaks.
 */
import type { TestPage } from "@korvane/shell/testing";
import { describe, expect, test, vi } from "vitest";
import chatEn from "#resources/i18n/en/chat.json";
import chatZhCN from "#resources/i18n/zh-CN/chat.json";
import { textLookup } from "#shared/i18n/textLookup.ts";
import type { UiLanguage } from "#shared/uiLanguage.ts";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { answerAll, connect, envelopes, lastWordOf, orderFault, patiently, snapshot } from "./chatInWindow.ts";
import { sendFromComposer } from "./composerInWindow.ts";
import type { Korvane } from "./launchKorvane.ts";
import { untilGone, untilShown } from "./onScreen.ts";
import { CARD, launchWithPanel, THREAD, untilReads } from "./panelInWindow.ts";
import { shareKorvane } from "./shareKorvane.ts";
import { expectLastRow, pressControl, reloadAndOpen, THREAD_ROWS, threadRows } from "./threadInWindow.ts";
import { writeLongSession } from "./writeLongSession.ts";

const DIALOG = "[role=dialog]";
const refusal = { chat: "chat-feedback-submit", error: { code: "STORE_BUSY", message: "Not now" } };

/**
 * The smaller the number, the sooner the scripted agent goes on.
 */
const withSpeed = (speed: string) =>
  shareKorvane({ signIn: true, env: { KORVANE_AGENT_SPEED: speed } }, launchWithPanel);
const launchQuick = withSpeed("0.05");
/** Its answers can be seen, and stopped, on their way. */
const launchSlow = withSpeed("1");

/** The system's language is asked for as the page loads, and then told to the agent. */
async function launchIn(locale: UiLanguage, launch: typeof launchQuick): Promise<Korvane> {
  const app = await launch({ locale });
  // The texts compared later are in this language, so nothing starts until the page has taken it
  // over.
  await app.page.waitFor(`html[lang=${locale}]`);
  return app;
}

const count = (page: TestPage, selector: string) =>
  page.evaluate((wanted: string) => document.querySelectorAll(wanted).length, selector);

/** The rows with all their work unfolded. Times are left out: the window's clock and the agent's may differ by a second. */
async function unfoldedRows(page: TestPage): Promise<string[]> {
  await page.evaluate((rows: string) => {
    // Picks folded headers alone; a click on an open one would fold it again. Calling this
    // repeatedly is therefore fine while polling.
    for (const header of document.querySelectorAll<HTMLElement>(`${rows} > button[aria-expanded=false]`))
      header.click();
  }, THREAD_ROWS);
  // "12s" and "14:05" both become "TIME".
  return (await threadRows(page)).map((row) => row.replace(/\b\d+s\b|\d\d:\d\d/g, "TIME"));
}

describe.for<UiLanguage>(["en", "zh-CN"])("in %s", (language) => {
  const t = textLookup({ en: chatEn, "zh-CN": chatZhCN }, language);
  const say = (english: string, chinese: string) => (language === "en" ? english : chinese);
  const duration = "\\d+s";
  // The duration put in is a pattern and not a number, so the finished text fits any number of
  // seconds.
  const completed = t("message.completed", { duration });
  const suggestion = say("Turn this into a checklist", "整理成一份检查清单");
  // Suggestions come in their own time.
  const withoutSuggestions = async (page: TestPage) =>
    (await unfoldedRows(page)).map((row) => row.split(say(" Compare this", " 和上个月"))[0]);
  // The pieces are joined as patterns: "A" and "B" give /^A.*B/. An empty first piece lets
  // anything come before the second, and signs such as "+" must be escaped by the caller.
  const inOrder = (...pieces: string[]) => new RegExp(`^${pieces.join(".*")}`);

  test("every kind of turn folds its work above its answer, and reads the same after a reload", async () => {
    const { page } = await launchIn(language, launchQuick);
    /** Folded, the answer follows the header at once. Suggestions come last, when the turn is over. */
    const answered = (answer: string, ...rest: string[]) =>
      expectLastRow(page, inOrder(`${completed} ${answer}`, ...rest, suggestion));

    await sendFromComposer(page, "ask");
    await expectLastRow(page, inOrder(t("message.waitingConfirmation")));
    await pressControl(page, say("Last 30 days", "近 30 天"), CARD);
    // Waits for the card to show the next question before skipping. Otherwise a second press could
    // hit the question that was just dealt with.
    for (const current of [2, 3]) {
      await untilReads(page, CARD, t("clarification.page", { current, total: 3 }));
      await pressControl(page, t("clarification.skip"), CARD);
    }
    await answered(say("Thank you", "好的"));

    await sendFromComposer(page, "approve");
    await pressControl(page, say("Allow once", "允许一次"), CARD);
    // The second approval has to be on the card first, or "Reject" could land on the one already
    // allowed.
    await untilReads(page, CARD, say("Garden hoses", "花园水管"));
    await pressControl(page, say("Reject", "拒绝"), CARD);
    await answered(say("I changed 1 of 2", "2 个预算中已修改 1 个"), t("actions.partial"));

    await sendFromComposer(page, "agents");
    await answered(say("1 of 2 sub-agents", "2 个子智能体中有 1 个"));
    await sendFromComposer(page, "todo");
    await answered(say("All three steps", "三个步骤"));
    for (const [word = "", answer] of [
      ["retry", say("The model was busy", "模型刚才繁忙")],
      ["compact", say("I condensed", "我已压缩")],
    ]) {
      await sendFromComposer(page, word);
      // Not tied to the start of the row, unlike the other turns, so a notice may stand before the
      // answer.
      await expectLastRow(page, new RegExp(`${answer}.*${suggestion}`));
    }

    await sendFromComposer(page, "files");
    await answered(say("The report is ready", "报告已完成"), "\\+2");
    // Six files are shown and "+2" stands for the rest, which makes the eight counted in the
    // dialog at the end.
    expect(await count(page, `${THREAD} button[aria-label^="${t("artifact.openFolder")}"]`)).toBe(6);
    const widthOfChart = () =>
      document.querySelector<HTMLImageElement>('[aria-label="sales-chart.png"] img')?.naturalWidth;
    // An image has a natural width of zero until it is loaded, so this shows that the picture
    // really came through.
    await expect.poll(() => page.evaluate(widthOfChart)).toBe(420);

    await pressControl(page, t("editor.addAttachment"));
    await pressControl(page, t("editor.planMode"));
    await sendFromComposer(page, "The autumn sale");
    const plan = [`${completed} ${t("planCard.label")}`, say("Prepare the autumn sale", "准备秋季促销")];
    await expectLastRow(page, inOrder(...plan, t("planCard.editable")));
    await pressControl(page, t("planDecision.close"), CARD);
    // Once the decision is closed the same card stays in place and turns from editable to
    // read-only.
    await expectLastRow(page, inOrder(...plan, t("planCard.readonly")));

    const live = await withoutSuggestions(page);
    // Eight turns with two rows each, the wish and the answer. Answers have the odd indexes: 1 for
    // the questions, 3 for the approvals, 5 for the sub-agents.
    expect(live).toHaveLength(16);
    expect(live[1]).toMatch(
      say(
        "Asked 3 questions Which period should the report cover? Last 30 days",
        "已询问 3 个问题 报告统计哪个时间段？ 近 30 天",
      ),
    );
    expect(live[3]).toMatch(inOrder("", t("approval.history.allowed"), t("approval.history.rejected")));
    expect(live[5]).toMatch(inOrder("", t("subagent.activity"), t("subagent.completed"), t("subagent.failed")));
    expect(await accessibilityFaults(page, THREAD)).toEqual([]);

    await reloadAndOpen(page);
    // Unfolds again at every attempt, since the reload folds the work and rows may still be
    // arriving.
    await expect.poll(() => withoutSuggestions(page)).toEqual(live);
    await pressControl(page, t("artifact.showMore", { count: 2 }), THREAD);
    await untilShown(page, t("artifact.groups.spreadsheet"));
    expect(await count(page, `${DIALOG} button[aria-label^="${t("artifact.openFolder")}"]`)).toBe(8);
  });

  test("so do the turns that use the agent's features", async () => {
    const app = await connect(await launchIn(language, launchQuick));
    const { page } = app;
    for (const word of ["alert", "remember my lamps", "cron", "skill", "board", "mcp"]) {
      // Envelopes up to here belong to earlier turns. Leaving them out makes the start found below
      // the one of this wish.
      const heard = (await envelopes(app)).length;
      await sendFromComposer(page, word);
      const begun = await vi.waitUntil(
        async () => (await envelopes(app)).slice(heard).find(({ event }) => event.type === "RUN_STARTED"),
        patiently,
      );
      // Some of these turns may stop to ask, and would never end without an answer.
      await answerAll(app, await lastWordOf(app, begun.requestId));
      // The wish is the last row but one when its answer has a row of its own, so the check below
      // can't be met by the turn before.
      await expect.poll(async () => (await threadRows(page)).at(-2)).toContain(word);
      await expectLastRow(page, inOrder(`${completed} \\S`, suggestion));
    }
    const live = await withoutSuggestions(page);
    await reloadAndOpen(page);
    await expect.poll(() => withoutSuggestions(page)).toEqual(live);
  });

  test("a link asks, a failure is reported and retried, refused feedback is kept, and a stopped answer stays", async () => {
    const app = await launchIn(language, launchSlow);
    const { page } = app;
    // What was recorded before this test is skipped when the opened links are counted.
    const earlier = (await app.test.recorded()).length;
    const opened = async () =>
      (await app.test.recorded())
        .slice(earlier)
        .filter(({ kind, data }) => kind === "opened" && data.url?.includes("example.com"));

    // The answer repeats the wish. A header that is on screen for a moment only is noted as it comes.
    await page.evaluate((rows: string) => {
      const note = () => {
        // The first note is added to an attribute that doesn't exist yet, so the text begins with
        // "undefined|". The check below starts with an empty piece and thus allows for it.
        document.body.dataset.headers += `|${document.querySelector(`${rows} > button[aria-expanded]`)?.textContent}`;
      };
      // Must watch before the wish is sent, since the quick change from one header to the next
      // could be over by the time a poll looks.
      new MutationObserver(note).observe(document.body, { subtree: true, childList: true, characterData: true });
    }, THREAD_ROWS);
    await sendFromComposer(page, "[Help](https://example.com/help)");
    await expectLastRow(page, inOrder(`${completed} ${say("Here is what I found", "关于")}`, suggestion));
    expect(await page.evaluate(() => document.body.dataset.headers)).toMatch(
      inOrder("", t("message.processing", { duration }), completed),
    );
    await pressControl(page, "Help", THREAD);
    await untilShown(page, t("chat.linkSafety.title"));
    // The click alone opens nothing; the address goes out after the dialog's confirmation.
    expect(await opened()).toEqual([]);
    await pressControl(page, t("chat.linkSafety.open"), DIALOG);
    await untilGone(page, t("chat.linkSafety.title"));
    expect(await opened()).toMatchObject([{ data: { url: "https://example.com/help" } }]);

    const cannotSend = say("Unable to submit feedback", "反馈提交失败");
    await orderFault(app, refusal);
    await pressControl(page, t("message.like"), THREAD);
    await untilShown(page, cannotSend);
    // The button may show the choice at once, but after the refusal it must not stay pressed.
    await expect.poll(() => count(page, `${THREAD} [aria-pressed=true]`)).toBe(0);

    const failure = say("The model could not answer.", "模型未能作答。");
    await sendFromComposer(page, "fail");
    await untilShown(page, failure);
    await reloadAndOpen(page);
    await untilShown(page, failure);
    // After the reload the failure comes from the saved session, and it must not appear a second
    // time.
    expect(await count(page, `${THREAD} [role=alert]`)).toBe(1);
    await pressControl(page, t("error.report"), THREAD);
    await pressControl(page, t("feedback.reason.other"), DIALOG);
    await page.click(`${DIALOG} textarea`);
    await page.type("没有回答");
    // One ordered fault refuses one submission: this one fails, and the same form sent again below
    // goes through.
    await orderFault(app, refusal);
    await pressControl(page, t("feedback.submit"), DIALOG);
    await page.waitFor(`${DIALOG} [role=alert]`);
    // The refused dialog stays open with its text, so nothing has to be typed again.
    expect(await page.evaluate(() => document.querySelector("textarea")?.value)).toBe("没有回答");
    expect(await accessibilityFaults(page, DIALOG)).toEqual([]);
    await pressControl(page, t("feedback.submit"), DIALOG);
    await untilGone(page, t("feedback.title"));
    const { items } = await page.call("agentAPI.chat.getSessionList", {});
    // The window's word isn't enough here: the rating must also be in the session as the agent
    // keeps it.
    expect((await snapshot(app, items[0].sessionId)).messages.at(-1)?.feedback).toMatchObject({
      value: "down",
      tags: ["other"],
    });

    await pressControl(page, t("error.retry"), THREAD);
    await expectLastRow(page, inOrder(say("This time it worked", "这次成功了"), suggestion));
    // Four rows are two turns, the link and the failed wish. The retry has replaced the failed
    // answer and not added a turn.
    expect([(await threadRows(page)).length, await count(page, `${THREAD} [role=alert]`)]).toEqual([4, 0]);

    // The ".*" is part of the pattern: the first day is complete and the second has begun.
    const firstDays = say("Day 1: .* Day 2: ", "第 1 天：.* 第 2 天：");
    await sendFromComposer(page, "slow");
    // Stopping waits for this, so there is a partial answer to keep.
    await expectLastRow(page, inOrder(t("message.processing", { duration }), firstDays));
    await pressControl(page, t("editor.stop"));
    // The row now begins with the answer itself, so the header that said it was being worked on is
    // gone.
    await expectLastRow(page, inOrder(firstDays));
    await reloadAndOpen(page);
    await expectLastRow(page, inOrder(firstDays));
  });
});

test("a long session opens at its end, and older turns go in above without moving what is being read", async () => {
  const { page } = await launchIn("en", launchQuick);
  // Thirty turns make sixty rows, the number the checks below count up to.
  await writeLongSession(page, "Wish", 30);
  await reloadAndOpen(page);
  await expectLastRow(page, /found on “Wish 30”/);
  // Fewer than sixty rows mean that the oldest turns have not been put in yet.
  expect((await threadRows(page)).length).toBeLessThan(60);

  /** Jumps to the very top, and gives how far the row there has moved once another stands above it. */
  const readTheTop = async (thread: string, rows: string) => {
    const top = document.querySelector(rows);
    // With all rows present nothing will ever be put above the first one, and the wait below would
    // not end.
    if (!top || document.querySelectorAll(rows).length === 60) return 0;
    document.querySelector(thread)?.scrollTo({ top: 0 });
    // Measured after the jump, so the scrolling itself doesn't count as movement.
    const before = top.getBoundingClientRect().top;
    // Looks once a frame until a row stands above the one that was first.
    while (!top.previousElementSibling) await new Promise(requestAnimationFrame);
    return Math.abs(Math.round(top.getBoundingClientRect().top - before));
  };
  const moves = [];
  // A pass brings in at least one older row, and the loop goes on until the session is complete.
  while ((await threadRows(page)).length < 60) moves.push(await page.evaluate(readTheTop, THREAD, THREAD_ROWS));
  // One pixel is allowed for rounding.
  expect(Math.max(...moves)).toBeLessThanOrEqual(1);
  const wishes = (await threadRows(page)).flatMap((row) => /^Wish (\d+)/.exec(row)?.[1] ?? []);
  // The numbers must run from 1 to 30, so no turn is missing, doubled or out of order where the
  // loaded parts meet.
  expect(wishes.map(Number)).toEqual(Array.from({ length: 30 }, (_, index) => index + 1));
});
