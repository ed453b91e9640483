import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { freshHome } from "../../testing/testAgent.fixture.ts";
import { memoriesIn } from "./memories.fixture.ts";

function freshMemories() {
  const { store, memories, save } = memoriesIn(freshHome());
  onTestFinished(() => store.close());
  const recalled = (...texts: string[]) => memories.recall(texts).map(({ content }) => content);
  return { store, memories, save, recalled };
}

const SUPPLIER = "Our supplier ships from Ningbo.";
const CAFE = "The café line isn't sold in Japan.";
const STOCK = "德国站的库存至少要保留六周。";
const ACOS = "我们的目标ACOS是25%。";

test.each([
  ["Which suppliers are shipping late?", [SUPPLIER]],
  ["CAFE sales", [CAFE]],
  ["帮我看一下德国站库存够不够", [STOCK]],
  ["is our ａｃｏｓ too high?", [ACOS]],
  ["What's the weather, and why didn't it rain?", []],
  ["我们的订单是多少？", []],
  ['terms: "ningbo* NEAR( OR -', [SUPPLIER]],
  ["?! 🙂", []],
])("“%s” recalls what it touches, and nothing for a filler word", (request, expected) => {
  const { save, recalled } = freshMemories();
  for (const content of [SUPPLIER, CAFE, STOCK, ACOS]) save(content);
  expect(recalled(request)).toEqual(expected);
});

test("every preference is recalled, and of many facts a few: the rarest match first, however old", () => {
  const { store, save, recalled } = freshMemories();
  store.atomically(() => {
    save("The margin of teapots is thin.");
    for (let product = 1; product <= 500; product++) save(`The margin of product P${product} is fine.`);
    for (let rule = 1; rule <= 6; rule++) save(`Rule ${rule}`, { type: "preference" });
  });
  const rules = [1, 2, 3, 4, 5, 6].map((rule) => `Rule ${rule}`);
  expect(recalled("What margin does the teapot have?")).toEqual([
    ...rules,
    "The margin of teapots is thin.",
    ...[500, 499, 498, 497, 496, 495, 494].map((product) => `The margin of product P${product} is fine.`),
  ]);
  const story = "昨天客户来信询问包裹何时到达".repeat(20);
  save(STOCK);
  expect(recalled(`${story}，另外德国站还够卖吗？`)).toContain(STOCK);
});

test("a preference that would be one too many isn't saved, unless it replaces another", () => {
  const { save, recalled } = freshMemories();
  const rules = Array.from({ length: 100 }, (_, index) => save(`Rule ${index}`, { type: "preference" }));
  expect(() => save("One more", { type: "preference" })).toThrow("Not saved");
  save("One more", { type: "preference", replaces: rules[0]?.id });
  expect(recalled("")).toEqual([...rules.slice(1).map(({ content }) => content), "One more"]);
});

test("the list finds a keyword in any letter case, beyond A to Z too", () => {
  const { memories, save } = freshMemories();
  for (const content of [SUPPLIER, CAFE]) save(content);
  expect(memories.list({ keyword: "CAFÉ", page: 1, pageSize: 20 })).toMatchObject({ items: [{ content: CAFE }] });
});

test("only an active memory is recalled, and a text that is saved twice is one memory", () => {
  const { memories, save, recalled } = freshMemories();
  const old = save("Lead time: 30 days");
  const current = save("Lead time: 35 days", { replaces: old.id });
  expect(save("lead time: 35 days", { replaces: current.id })).toMatchObject({ id: current.id, status: "active" });
  expect(() => save("Lead time: 40 days", { replaces: "gone" })).toThrow("Unknown memory");
  expect(recalled("lead time")).toEqual([current.content]);

  memories.delete(current.id);
  // It takes the deleted one's place in the table, and must not inherit its words.
  save("Returns go to Leipzig");
  expect(recalled("lead time")).toEqual([]);
  memories.setStatus(old.id, "active");
  expect(recalled("lead time")).toEqual([old.content]);
});

test("no word of a deleted memory stays in the store's file, which a backup takes along", () => {
  const { store, memories, save } = memoriesIn(freshHome());
  for (let product = 1; product <= 100; product++) save(`Product P${product} is fine`);
  const { id } = save("Melinda Quillfeather pays late. ".repeat(500));
  save(STOCK);
  memories.delete(id);
  store.close();
  expect(readFileSync(join(store.folder.path, "store.sqlite"), "latin1")).not.toMatch(/melinda|quillfeath/i);
});
