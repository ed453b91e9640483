/*
 * Builds small tables from fixture rows and follows them through assembly, and where references
 * matter through validation too. The cases fix how tokens are read, when a template counts as
 * ready, how its fields are ordered and what the media set may replace.
 */
import { expect, test } from "vitest";
import { assembleScenarioCatalog } from "./assembleScenarioCatalog.ts";
import type { ScenarioField } from "./catalogRecords.ts";
import { extractPromptTokens } from "./promptTokens.ts";
import { makeFieldRecord, makeScenarioRecord, makeTables } from "./templateRows.fixture.ts";
import { validateScenarioCatalog } from "./validateScenarioCatalog.ts";

const references = (...ids: string[]) => ids.map((id) => ({ id }));

test("tokens come in order, trimmed, with repeats", () => {
  // "{{}}" has no name, "{d}" has single braces and "{{e" never closes, so none of them is a
  // token. Triple braces still give "c".
  expect(extractPromptTokens("{{ a b }}{{}}{{{c}}} {d} {{a b}} {{e")).toEqual(["a b", "c", "a b"]);
});

// One field fills both tokens of the first prompt. The third names a field that exists in the
// tables but isn't referenced by this scenario, so it isn't ready.
test.each([
  ["看 {{ 分析周期 }} 和 {{时间范围}}", "ready"],
  ["没有变量", "ready"],
  ["{{分析周期}} {{别的模板的字段}}", "comingSoon"],
  ["  ", "comingSoon"],
  [null, "comingSoon"],
])("the prompt %j is %s", (推荐提示词, availability) => {
  const fields = [
    makeFieldRecord({ 变量名: "分析周期" }),
    makeFieldRecord({ record_id: "recOther", 变量名: "别的模板的字段" }),
  ];
  const scenarios = [makeScenarioRecord({ 推荐提示词, 提示词参数字段: references("recField") })];
  const catalog = validateScenarioCatalog(assembleScenarioCatalog(makeTables({ fields, scenarios })));
  expect(catalog.scenarios).toMatchObject([{ availability }]);
});

test("fields follow their order, those without one last, and a missing one is refused", () => {
  // "d" and "a" tie at 2 and keep the order of the references, so "d" comes first. "gone" has no
  // record and "b" no order, and both go last in the same way.
  const orders = { a: 2, b: null, c: 1, d: 2 };
  const fields = Object.entries(orders).map(([record_id, 字段顺序]) => makeFieldRecord({ record_id, 字段顺序 }));
  const scenarios = [makeScenarioRecord({ 提示词参数字段: references("gone", "b", "d", "a", "c") })];
  const catalog = assembleScenarioCatalog(makeTables({ fields, scenarios }));
  expect(catalog.scenarios[0]?.fieldIds).toEqual(["c", "d", "a", "gone", "b"]);
  expect(() => validateScenarioCatalog(catalog)).toThrow("场景 “recScenario” 引用了不存在的字段 “gone”");
});

test("the media set replaces prompt and fields, keeps the card, and adds no template", () => {
  const image: ScenarioField = { id: "b", templateKey: "商品图", label: "商品图", type: "image" };
  // "recStray" matches no row of the table, so it must not appear among the scenarios.
  const media = { id: "recScenario", isFeatured: true, promptTemplate: "{{商品图}}", fieldIds: ["b", "a"] };
  const fields = ["b", "a"].map((record_id) => makeFieldRecord({ record_id }));
  const catalog = assembleScenarioCatalog(
    makeTables(
      { fields, scenarios: [makeScenarioRecord({})] },
      { fields: [image], scenarios: [media, { ...media, id: "recStray" }] },
    ),
  );
  // Both sets have a field "b". The table's is dropped, and the media one follows the table fields
  // that remain.
  expect(catalog.fields).toMatchObject([{ id: "a" }, image]);
  expect(catalog.scenarios).toEqual([
    {
      ...media,
      title: "标题",
      description: "描述",
      categoryId: "featured",
      cover: { alt: "标题封面", tone: "neutral" },
      availability: "ready",
    },
  ]);
});
