/*
 * Checks the built-in templates as the home page gets them, assembled once at the top and shared
 * by the tests. Some tests pin counts and orders, so that a change of data shows up. Others hold
 * rules for each ready template: how its prompt opens, that its fields are used, and that its
 * choices and defaults fit together.
 */
import { expect, test } from "vitest";
import chineseTexts from "#resources/i18n/zh-CN/common.json";
import { builtInTemplateFiles } from "./builtInTemplateFiles.ts";
import type { Scenario } from "./catalogRecords.ts";
import { createScenarioCatalog } from "./createScenarioCatalog.ts";
import { bindingNames, extractPromptTokens, PROMPT_TOKEN } from "./promptTokens.ts";
import { createSeededRandom, shuffleFeaturedScenarios } from "./shuffleFeaturedScenarios.ts";

const source = createScenarioCatalog({ url: "https://releases.example.com", configured: true });
/**
 * Loaded before any test is registered, so a failure here fails the whole file. No test may change
 * this object.
 */
const catalog = await source.getCatalog();
const ready = catalog.scenarios.filter(({ availability }) => availability === "ready");

const idsOf = (scenarios: readonly Scenario[]) => scenarios.map(({ id }) => id);
/**
 * Gives the fields in catalog order, not in the form order of `fieldIds`.
 */
const fieldsOf = (scenario: Scenario) => catalog.fields.filter(({ id }) => scenario.fieldIds.includes(id));

function tally(values: (string | undefined)[]) {
  const counts: Record<string, number> = {};
  // Empty and missing values aren't counted, so callers can pass optional properties as they are.
  for (const value of values) if (value) counts[value] = (counts[value] ?? 0) + 1;
  return counts;
}

test("there is one catalog of 56 templates, of which only the storefront ones are still to come", async () => {
  // `toBe` compares identity: a second call must give the same object, not an equal one.
  expect(await source.getCatalog()).toBe(catalog);
  expect(catalog.version).toBe("2026-09-28:media:2026-10-19");
  expect([catalog.scenarios.length, ready.length, catalog.fields.length]).toEqual([56, 50, 253]);
  // These add up to the 50 ready templates. The other six of the 56 are the storefront ones.
  expect(tally(ready.map(({ categoryId, cover }) => `${categoryId} ${cover.tone}`))).toEqual({
    "product warm": 6,
    "market warm": 6,
    "ads cool": 8,
    "seo cool": 6,
    "listing neutral": 6,
    "visual neutral": 6,
    "analysis neutral": 6,
    "social neutral": 6,
  });
});

// A reworded help text can change a field's control, and nothing else would tell.
test("the table's rows give the controls that they are meant to", () => {
  // The catalog lists table fields before media fields, so the first 202 of the 253 are the
  // table's. The other 51 come from the media set. The six control types below add up to 202.
  const fields = catalog.fields.slice(0, 202);
  expect({
    ...tally(fields.map(({ type }) => type)),
    ...tally(fields.map(({ customInput }) => customInput && `custom ${customInput}`)),
    ...tally(fields.map(({ dataSource }) => dataSource?.resolver)),
  }).toEqual({
    singleSelect: 82,
    multiSelect: 12,
    text: 50,
    textarea: 33,
    dateRange: 18,
    typedReference: 7,
    "custom text": 42,
    "custom dateRange": 7,
    adsAccounts: 6,
    adCampaigns: 5,
    storeAccounts: 7,
  });
});

test("covers are named by record id, and have no image without a release origin", async () => {
  // The template's id differs from its record id here, and the image must be named by the record
  // id.
  expect(catalog.scenarios.find(({ id }) => id === "rising-trend-discovery")?.cover.imageUrl).toBe(
    "https://releases.example.com/static/home/scenario-covers/v20260929/recvvKnj9ePr4t.png",
  );
  // The address has a url all the same, so this shows that `configured` alone decides.
  const { scenarios } = await createScenarioCatalog({ url: "https://unset.invalid", configured: false }).getCatalog();
  expect(scenarios.filter(({ cover }) => cover.imageUrl)).toEqual([]);
});

test("a seed gives the same featured order everywhere and leaves the catalog alone", () => {
  // Exact numbers pin the generator: another algorithm would reorder the gallery, and this shows
  // it at once.
  const random = createSeededRandom("abc");
  expect([random(), random(), random()]).toEqual([0.5166419988963753, 0.6596221292857081, 0.0018796597141772509]);

  // With every template marked as featured, the result still has only as many as are ready.
  const allFeatured = catalog.scenarios.map((scenario) => ({ ...scenario, isFeatured: true }));
  expect(shuffleFeaturedScenarios({ ...catalog, scenarios: allFeatured }, "abc")).toHaveLength(ready.length);

  expect(idsOf(shuffleFeaturedScenarios(catalog, `local:${catalog.version}:2026-10-20`))).toEqual([
    ...["rising-trend-discovery", "recvvKnj9eBrKp", "recvvKnj9e4qRZ", "recvvKnj9eX37w", "recvvKnj9eRlCC"],
    ...["recvvKnj9eDwVJ", "recvvKnj9efYK3", "recvvKnj9eUYwE", "recvvKnj9e14xk"],
  ]);
  // The same nine ids in their old order show that the shuffle worked on a copy.
  expect(idsOf(catalog.scenarios.filter(({ isFeatured }) => isFeatured))).toEqual([
    ...["recvvKnj9eX37w", "recvvKnj9e4qRZ", "recvvKnj9e14xk", "recvvKnj9eBrKp", "recvvKnj9eRlCC"],
    ...["rising-trend-discovery", "recvvKnj9eUYwE", "recvvKnj9efYK3", "recvvKnj9eDwVJ"],
  ]);
});

test("a prompt opens with its skills, and nothing later in it would be taken for one", () => {
  for (const { promptTemplate } of ready) {
    // The prompt must open with 使用 and one skill, perhaps 和 and a second one, then a full-width
    // comma. The rest is the task, and the `s` flag lets it run over several lines.
    const task = promptTemplate.match(/^使用 [$/][^\s，]+(?: 和 \/[^\s，]+)?，(.+)$/s)?.[1];
    expect(task, promptTemplate).toBeDefined();
    // The same lead-ins as in `parseSkillMentions`, which would turn a match in the task into a
    // skill item.
    expect(task).not.toMatch(/(使用|和|、)\s*[$/]/);
  }
});

test("whatever a form asks for reaches its prompt", () => {
  for (const scenario of ready) {
    const tokens = extractPromptTokens(scenario.promptTemplate);
    // A field counts as used when its template key or one of its aliases is a token of the prompt.
    const unused = fieldsOf(scenario).filter((field) => !bindingNames(field).some((name) => tokens.includes(name)));
    // The image plan is written from the counts and from the fields of each image type.
    const lost = tokens.includes("图片计划")
      ? unused.filter(({ templateKey, media }) => templateKey !== "图片类型数量" && !media?.visibleWhen)
      : unused;
    expect(lost).toEqual([]);
  }
});

test("every choice has options, its default among them, and the field that it depends on", () => {
  for (const fields of ready.map(fieldsOf)) {
    // The empty defaults let a field without a default value pass the last check, as an empty list
    // is contained in any list.
    for (const { id, type, options = [], defaultValue = [], dataSource } of fields) {
      // The field depended on must be in the same form, under its key or an alias, or its value
      // could never be supplied.
      if (dataSource?.dependsOn) expect(fields.flatMap(bindingNames), id).toContain(dataSource.dependsOn);
      // Choices from a data source are fetched later, so there are no options to check here.
      if (dataSource || !["singleSelect", "multiSelect", "typedReference"].includes(type)) continue;
      const values = options.map(({ value }) => value);
      expect(values, id).not.toEqual([]);
      expect(values, id).toEqual(expect.arrayContaining([defaultValue].flat()));
    }
  }
});

test("every example is its prompt, filled in", () => {
  for (const { 推荐提示词, 推荐提示词示例 } of Object.values(builtInTemplateFiles.templates)) {
    if (!推荐提示词) continue;
    // Special characters are escaped first, but not braces, because the tokens must still be found
    // afterwards. Each token then becomes a pattern for one or more characters other than braces,
    // so an example with an unfilled token fails.
    const wording = 推荐提示词.replace(/[$.*+?^()[\]|\\]/g, "\\$&").replaceAll(PROMPT_TOKEN, "[^{}]+");
    expect(推荐提示词示例).toMatch(new RegExp(`^${wording}$`));
  }
});

test("every Chinese text of a media form is a media text of the common namespace, so it finds its English", () => {
  // Only texts under keys that start with "media" count, so the same wording under another key
  // doesn't help.
  const known = Object.entries(chineseTexts).flatMap(([key, text]) => (key.startsWith("media") ? text : []));
  const visual = catalog.scenarios.filter(({ categoryId }) => categoryId === "visual");
  const fields = visual.flatMap(fieldsOf);
  const shown = [
    ...visual.map(({ title }) => title),
    ...fields.flatMap(({ label, placeholder }) => [label, placeholder ?? []].flat()),
    ...fields.flatMap(({ options = [] }) => options.map(({ label }) => label)),
  ];
  // Guards the next check, which would also pass if no fields were found.
  expect(fields).toHaveLength(51);
  // Texts without a Chinese character, such as plain sizes or numbers, need no entry.
  expect(shown.filter((text) => /\p{Script=Han}/u.test(text) && !known.includes(text))).toEqual([]);
});
