/*
 * Tests the media form from its entries to the finished prompt: the texts and files that are
 * built, the check of the entries, the admission of files and the rendered form with its previews.
 * Most cases name a template by its Chinese title and give entries by token, which `formOf` turns
 * into a form keyed by field id. The catalog is built once and shared by the tests, so none may
 * change it. English is set before each test, because the expected messages and button names are
 * in that language.
 */
import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { mapKeys } from "es-toolkit";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { changeLanguage } from "../../../i18n/i18n.ts";
import { createScenarioCatalog } from "../templates/createScenarioCatalog.ts";
import { admitMediaFiles } from "./admitMediaFiles.ts";
import { buildMediaPrompt } from "./buildMediaPrompt.ts";
import { checkMediaForm } from "./checkMediaForm.ts";
import { type MediaEntries, NO_ENTRIES } from "./MediaEntries.ts";
import { MediaScenarioForm } from "./MediaScenarioForm.tsx";
import { mediaLabel } from "./mediaLabel.ts";

const catalog = await createScenarioCatalog({ configured: false, url: "" }).getCatalog();
const file = (name: string) => ({ name, path: `/${name}`, size: 1 });

/** The entries are given by token. A product picture is there already. */
function formOf(title: string, entries: Partial<MediaEntries> = {}) {
  // The title must match exactly. A renamed template therefore fails here with its name, and not
  // later with a puzzling difference in the prompt.
  const scenario = catalog.scenarios.find((it) => it.title === title);
  if (!scenario) throw new Error(`No template ${title}`);
  const fields = catalog.fields.filter(({ id }) => scenario.fieldIds.includes(id));
  // The form keys its entries by field id, while the tests use the more readable token. A token
  // that no field of this template has stays as its own key. Counts don't pass through here, since
  // they are keyed by the type's value.
  const byId = <Value,>(byToken: Record<string, Value> = {}) =>
    mapKeys(byToken, (_, token) => fields.find(({ templateKey }) => templateKey === token)?.id ?? token);
  // Given files are spread after the default, so a test that passes its own 商品图 replaces a.png
  // instead of adding to it.
  const files = byId({ 商品图: [file("a.png")], ...entries.files });
  return {
    ...NO_ENTRIES,
    ...entries,
    scenario,
    fields,
    files,
    values: byId(entries.values),
    customTexts: byId(entries.customTexts),
  };
}

function promptOf(title: string, entries: Partial<MediaEntries>) {
  const form = formOf(title, entries);
  return buildMediaPrompt(form.scenario.promptTemplate, form);
}

beforeEach(async () => {
  await changeLanguage("en");
  // The file name goes into the preview address, so that a test can tell from "blob:a.png" which
  // picture's preview was released.
  vi.spyOn(URL, "createObjectURL").mockImplementation((blob) => `blob:${(blob as File).name}`);
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

test("every media template resolves its tokens, and has all its texts in English", () => {
  for (const { title } of catalog.scenarios.filter(({ categoryId }) => categoryId === "visual")) {
    expect(promptOf(title, {}).unresolvedTokens).toEqual([]);
    const texts = formOf(title).fields.flatMap(({ label, placeholder, options = [] }) => [
      label,
      placeholder,
      ...options.map((it) => it.label),
    ]);
    // `mediaLabel` returns a text unchanged when it has no key, so an untranslated label still
    // contains Han characters and shows up by name in the failure. A missing placeholder becomes
    // an empty text and passes.
    expect([title, ...texts].map((text) => mediaLabel(text)).filter((text) => /\p{Script=Han}/u.test(text))).toEqual(
      [],
    );
  }
});

test("the image plan has a line for each chosen type, and only visible files go along, each once", () => {
  // The entries hold several traps. "$&" would turn into the matched token if it were used as a
  // plain replacement string, the custom background has spaces to trim, and a.png is both the
  // product picture and the brand reference.
  const entries = {
    values: { 图片类型: ["卖点图", "主图"], 主图背景: "自定义", 商品卖点: "$&" },
    customTexts: { 主图背景: " 木纹 " },
    counts: { 主图: 2 },
    files: { 品牌参考图: [file("a.png")], 卖点图参考: [file("ref.png")] },
  };
  const { text, files } = promptOf("商品套图", entries);
  // 卖点图 has no count and is expected with 1, and 主图 has its given 2. The lines follow the order of
  // the chosen values.
  expect(text).toContain("- 卖点图：1 张，商品卖点为 $&，以 ref.png 作为排版样式参考。\n- 主图：2 张，使用 木纹。");
  expect(files.map(({ name }) => name)).toEqual(["a.png", "ref.png"]);
  // With no type chosen, the field for ref.png isn't visible and its file stays behind. Only a.png
  // is left, still counted once.
  expect(promptOf("商品套图", { ...entries, values: {} }).files).toHaveLength(1);
  // Only the count of the picked type matters: 高级A+ gives 7, and the 2 held for 标准A+ must not be
  // used or added.
  expect(
    promptOf("A+ 模块图", { values: { 图片类型: "高级A+" }, counts: { "标准A+": 2, "高级A+": 7 } }).text,
  ).toContain("生成 7 张");
});

test("a chosen video goes along only in upload mode", () => {
  const entries = { values: { 参考视频: "https://www.tiktok.com/v/1" }, files: { 参考视频: [file("v.mp4")] } };
  // An array inside `toMatchObject` must have the same length, so this also proves that v.mp4 is
  // absent while the link is in use.
  expect(promptOf("爆款视频复刻", entries)).toMatchObject({
    text: expect.stringContaining("/v/1"),
    files: [{ name: "a.png" }],
  });
  // `toContainEqual` compares the whole object, so the file must arrive with its name and path but
  // without the size that it has in the form.
  expect(promptOf("爆款视频复刻", { ...entries, referenceMode: "upload" }).files).toContainEqual({
    name: "v.mp4",
    path: "/v.mp4",
  });
});

// An undefined last column means that the entries are accepted. The rows sit close to the limits:
// 51 characters against 50, 31 and 5.5 as durations, a subdomain that passes beside a host that
// merely ends in the same letters, and a link without a path. In the last row a good link doesn't
// help, because upload mode asks for a file.
test.each<[string, Partial<MediaEntries>, string | undefined]>([
  ["商品套图", { values: { 主图背景: "纯白背景" } }, undefined],
  ["商品套图", { values: { 图片类型: [] } }, "required"],
  ["商品套图", { values: { 主图背景: "自定义" } }, "required"],
  ["商品套图", { values: { 主图背景: "自定义" }, customTexts: { 主图背景: "x".repeat(51) } }, "50 characters"],
  ["商品套图", { values: { 主图背景: "别的" } }, "valid value"],
  ["商品展示视频", { values: { 视频时长: "31" } }, "valid value"],
  ["商品展示视频", { values: { 视频时长: "5.5" } }, "valid value"],
  ["爆款视频复刻", { values: { 参考视频: "https://m.tiktok.com/v/1" } }, undefined],
  ["爆款视频复刻", { values: { 参考视频: "https://tiktok.com/" } }, "link"],
  ["爆款视频复刻", { values: { 参考视频: "http://tiktok.com/v/1" } }, "link"],
  ["爆款视频复刻", { values: { 参考视频: "https://nottiktok.com/v/1" } }, "link"],
  ["爆款视频复刻", { values: { 参考视频: "https://tiktok.com/v/1" }, referenceMode: "upload" }, "required"],
])("%s with %j is refused for: %s", (title, entries, word) => {
  // For an accepted row `word &&` leaves undefined, which is then the exact result expected from
  // the check.
  expect(checkMediaForm(formOf(title, entries))).toEqual(word && expect.stringContaining(word));
});

// The first row has two allowed formats that contradict each other, a JPG name with a PNG type.
// The second is judged by its extension alone, as its type is empty. In the third, three bytes
// exceed the limit of two.
test.each([
  ["photo.JPG", "image/png", "x", "/p", "Supported formats: jpg / png"],
  ["photo.gif", "", "x", "/p", "Supported formats"],
  ["photo.png", "", "xxx", "/p", "or smaller"],
  ["photo.png", "image/png", "x", "", "could not be read"],
  ["photo.png", "image/png", "x", "/p", "up to 1 file"],
])("%s as %j with %j at %j is refused: %s", (name, type, content, path, words) => {
  const offered = [{ file: new File([content], name, { type }), path }];
  // The field is already full in each row, as a.png takes the one place. So the first four rows
  // also prove that a fault of the file itself is reported ahead of the full field; only the last
  // row offers a file with no fault of its own.
  const outcome = admitMediaFiles([file("a.png")], offered, { maxFiles: 1, maxBytes: 2, extensions: ["jpg", "png"] });
  expect(outcome).toEqual({ error: expect.stringContaining(words) });
});

test("a picture is taken once, and its preview is released when it is removed or the form closes", async () => {
  // The path is made from the name, so picking the same name again stands for the same file on
  // disk, although `pick` makes a new File object.
  vi.stubGlobal("desktopAPI", { getFilePath: ({ name }: File) => `/${name}` });
  const released = vi.spyOn(URL, "revokeObjectURL").mockImplementation(() => {});
  const { scenario, fields } = formOf("商品套图");
  const { unmount } = render(
    <MediaScenarioForm {...{ scenario, fields }} onClose={() => {}} onFillPrompt={() => {}} />,
  );
  const pick = (...names: string[]) =>
    userEvent.upload(
      document.querySelector("input[type=file]") as HTMLElement,
      names.map((name) => new File(["x"], name, { type: "image/png" })),
    );
  await pick("a.png", "b.png");
  // If this second b.png were taken, its preview would appear as an extra release after the form
  // closes.
  await pick("b.png");
  await userEvent.click(screen.getByRole("button", { name: "Remove a.png" }));
  expect(released.mock.calls).toEqual([["blob:a.png"]]);
  unmount();
  // Closing releases only what is still held. A second "blob:a.png" would mean that the removed
  // picture was released twice.
  expect(released.mock.calls).toEqual([["blob:a.png"], ["blob:b.png"]]);
});
