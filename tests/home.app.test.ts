/*
 * Drives the home page of the running application: a template card opens a form, the form writes a
 * prompt into the composer, and the composer starts a session. The first test goes the whole way,
 * up to the parts of the message that the agent holds. The others take the gateway away, quit
 * right after sending, or change the search, the company and the page. Most checks poll, since the
 * window follows input in its own time; a plain expect stands where an earlier wait has settled
 * the state.
 */
import { writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { isLastWord } from "@korvane/agent-core/testing";
import type { TestPage } from "@korvane/shell/testing";
import { range } from "es-toolkit";
import { PNG } from "pngjs";
import { expect, test } from "vitest";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { connect, snapshot, until } from "./chatInWindow.ts";
import { composerContent } from "./composerInWindow.ts";
import { chooseOption, FORM, formField, HOME, HOME_FIELD, openTemplate } from "./homeInWindow.ts";
import { openPage, switchCompany } from "./navigationInWindow.ts";
import { clickOn } from "./onScreen.ts";
import { textOf, untilReads } from "./panelInWindow.ts";
import { shareKorvane } from "./shareKorvane.ts";
import { pressControl } from "./threadInWindow.ts";

const launch = shareKorvane({ signIn: true, state: { secureStorage: true } });

/**
 * Undefined while Home isn't on the page, which the last test uses to tell a composer that is gone
 * from one that is empty.
 */
const written = async (page: TestPage) => (await composerContent(page, HOME)).text;

test("the image set's form fills the composer with skill, plan and six pictures, and Enter starts a chat that has them", async () => {
  const app = await connect(await launch());
  const { page } = app;
  await page.resize(1440, 900);
  // Seven, one more than the field takes, so that the first drop brings up the message about the
  // limit. The first six are what the composer and the message must name later, in this order.
  const pictures = range(7).map((index) => join(app.home, `lamp-${index}.png`));
  for (const path of pictures) writeFileSync(path, PNG.sync.write(new PNG({ width: 8, height: 8 })));
  const six = pictures.slice(0, 6);
  const names = six.map((path) => basename(path));

  await openTemplate(page, "生图生视频", "商品套图");
  await clickOn(page, "Fill in chat");
  await untilReads(page, FORM, "Complete the required fields before filling the chat.");
  await page.drop(formField("商品图"), pictures);
  await untilReads(page, FORM, "You can upload up to 6 files.");
  await page.drop(formField("商品图"), six);
  await untilReads(page, FORM, "6 / 6");
  // The same file as the first one in the other field. The composer is expected to hold six
  // attachments below, not seven, so a picture given in two fields counts once.
  await page.drop(formField("品牌参考图"), six.slice(0, 1));
  await untilReads(page, FORM, "1 / 3");

  // One press takes the main images from 1 to 2. Further down, two presses take the selling-point
  // images from 1 to 3. These are the counts that the plan names.
  await pressControl(page, "Increase Main image count");
  await page.click(`${formField("主图背景")} [role=combobox]`);
  await page.click("[role=listbox] [role=option]:nth-child(2)");
  await page.click('[data-image-type="卖点图"] [role=checkbox]');
  for (const _ of range(2)) await page.click('[data-image-type="卖点图"] button[aria-label^=Increase]');
  expect(await accessibilityFaults(page, FORM)).toEqual([]);
  await clickOn(page, "Fill in chat");

  // Both lines are checked twice: run together in the composer, whose text is read without the
  // line break, and joined by a line break in the message that the agent got.
  const plan = ["- 主图：2 张，使用 浅灰背景。", "- 卖点图：3 张，商品卖点为 商品图中最突出的三个特点。"];
  await expect
    .poll(() => composerContent(page, HOME))
    .toEqual({ text: expect.stringContaining(plan.join("")), attachments: names });
  await page.waitFor(`${HOME_FIELD} [contenteditable=false]`);
  expect(await textOf(page, `${HOME_FIELD} [contenteditable=false]`)).toContain("product-image-studio");
  expect(await accessibilityFaults(page, HOME)).toEqual([]);

  // Nothing here clicks into the field. The form has to hand the focus to the composer by itself,
  // or Enter would go elsewhere.
  await page.waitFor(`${HOME_FIELD}:focus`);
  await page.waitFor(`${HOME} button[aria-label=Send]:enabled`);
  await page.press("Enter");
  // Home made the session, so its id has to come from what the agent reports.
  const { sessionId } = await until(app, isLastWord);
  const message = (await snapshot(app, sessionId)).messages.find(({ role }) => role === "user");
  const parts: Record<string, unknown>[] = message?.parts ?? [];
  // A part without a file path becomes an empty array, which flatMap drops, so the list holds just
  // the paths.
  expect(parts.flatMap(({ filePath }) => filePath ?? [])).toEqual(six);
  expect(parts.map(({ text }) => text).join("")).toContain(plan.join("\n"));
  expect(parts).toContainEqual(expect.objectContaining({ skillId: "product-image-studio" }));
  expect(await composerContent(page, HOME)).toEqual({ text: "", attachments: [] });
});

test("with the gateway away the pickers say so, and the form keeps what was entered", async () => {
  const { page, services } = await launch();
  await page.resize(1440, 900);
  await openTemplate(page, "广告投放", "出价与预算优化");
  await chooseOption(page, "广告账号", "Acme Ads 10");
  await chooseOption(page, "广告活动名称", "Desk lamp auto");
  await page.click(`${formField("时间范围")} [role=combobox]`);
  await page.click("[data-select-popup] [role=option]");
  const period = await textOf(page, `${formField("时间范围")} [role=combobox]`);
  // Set only now, because the lists of accounts and campaigns had to load for the choices above.
  services.addFault({ path: "/dunmere-*", drop: "before" });
  // Another account needs other campaigns, and that request now fails. The account list still
  // offers its rows.
  await chooseOption(page, "广告账号", "Acme Ads 12");
  await untilReads(page, formField("广告活动名称"), "广告活动加载失败，请稍后重试");
  // The campaign of the former account no longer counts, so a required field is empty and the
  // dialog stays open with its message.
  await clickOn(page, "填入对话");
  await untilReads(page, FORM, "请完善必填信息后，再填入对话");
  await untilReads(page, formField("广告账号"), "Acme Ads 12");
  // 近30天 is what the last test gets without choosing a period. If the chosen one were the same,
  // the next check would pass even on a form that had been reset.
  expect(period).not.toBe("近30天");
  expect(await textOf(page, `${formField("时间范围")} [role=combobox]`)).toBe(period);
  await clickOn(page, "取消");
  await openTemplate(page, "经营分析", "销售表现");
  await untilReads(page, formField("店铺"), "店铺加载失败，请稍后重试。");
});

test("a message that a quit follows at once is in a session or in a composer afterwards", async () => {
  const app = await launch();
  await app.page.click(HOME_FIELD);
  await app.page.type("Count the lamps");
  await app.page.waitFor(`${HOME} button[aria-label=Send]:enabled`);
  // Nothing is awaited between Enter and the restart, so the quit may come before or after the
  // session is made.
  await app.page.press("Enter");
  const { page } = await connect(await app.restart());
  // Sessions and composer go into one string, so the words may turn up in either place. They are
  // read from the window of the restarted application.
  const traces = async () =>
    JSON.stringify([await page.call("agentAPI.chat.getSessionList", {}), await composerContent(page)]);
  await expect.poll(traces).toContain("Count the lamps");
});

test("a campaign keeps its name through another search, and the prompt is a draft of its company", async () => {
  const { page, services } = await launch();
  services.addFault({ path: "/static/home/*", status: 404 });
  await page.reload();
  await page.resize(1440, 900);
  // An image that failed to load has a natural width of 0. More than 0 shows that a card has a
  // drawing although the requests for the static ones get a 404.
  const drawingWidth = () => document.querySelector<HTMLImageElement>('article img[src$=".svg"]')?.naturalWidth ?? 0;
  await expect.poll(() => page.evaluate(drawingWidth)).toBeGreaterThan(0);

  await openTemplate(page, "广告投放", "搜索词诊断与优化");
  await untilReads(page, formField("广告活动名称"), "请先选择广告账号");
  await page.click(`${formField("广告账号")} [role=combobox]:not([aria-disabled=true])`);
  // Picked by its group, not with chooseOption: the text "Acme Ads" is also part of rows such as
  // "Acme Ads 10".
  await page.click('[role=group][aria-label="Amazon Ads · US"] [role=option]');
  await chooseOption(page, "广告活动名称", "Desk lamp brand");
  await page.click(`${formField("广告活动名称")} [role=combobox]`);
  await page.waitFor('input[aria-label="广告活动名称"]:focus');
  await page.type("string");
  // Not among the first twenty, so the service has been asked again.
  await untilReads(page, "[role=listbox]", "String light exact");
  expect(await textOf(page, "[role=listbox]")).not.toContain("Desk lamp");
  expect(await accessibilityFaults(page)).toEqual([]);
  // The chosen campaign isn't among the rows of this search. The prompt must name it all the same,
  // so the form can't depend on finding it in the current list.
  await page.press("Escape");
  await clickOn(page, "填入对话");
  await expect
    .poll(() => written(page))
    .toContain("广告账号「Acme Ads」下的活动「Desk lamp brand」的搜索词，时间范围：近30天。");
  const filled = await written(page);

  await switchCompany(page, "Beta Trading");
  await expect.poll(() => written(page)).toBe("");
  await switchCompany(page, "Acme");
  // Leaving for the inbox takes the composer down. The text that is there on the return was
  // therefore kept outside of it, under the company that it was written for.
  await openPage(page, "inbox");
  await expect.poll(() => written(page)).toBeUndefined();
  await openPage(page, "home");
  await expect.poll(() => written(page)).toBe(filled);
  await page.waitFor(`${HOME_FIELD}:focus`);
});
