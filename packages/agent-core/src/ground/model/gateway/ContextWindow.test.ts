import { expect, test } from "vitest";
import { ContextWindow } from "./ContextWindow.ts";

test("after a restart amid a turn with long thoughts, the next turn isn't taken for as long as that one", () => {
  const window = new ContextWindow();
  const asker = { turnId: "t", outputFolder: "/session" };
  const sizeOf = (bytes: number, thoughts: number) => ({ messages: [bytes], bytes, thoughts });
  window.noteCount(asker, sizeOf(60_000, 200_000), 60_000);
  expect(window.reading(asker, sizeOf(62_000, 200_000)).tokens).toBeLessThan(62_000);
  expect(window.reading(asker, sizeOf(62_000, 0)).tokens).toBeLessThan(20_000);
});

test.each([
  ["the tools that plan mode lacks", { tools: 12_000, known: 0 }],
  ["a beginning that the service still knew", { tools: 20_000, known: 18_000 }],
])("a count that falls by %s, and then grows, says nothing of the window", (_what, { tools, known }) => {
  const window = new ContextWindow();
  const asker = { turnId: "t", outputFolder: "/session" };
  window.noteCount(asker, { messages: [40_000], bytes: 60_000, thoughts: 0 }, 15_000);
  for (const steps of [1, 2, 3, 4]) {
    const bytes = 40_000 + tools + steps * 500;
    const messages = [40_000, ...Array(steps).fill(500)];
    window.noteCount(asker, { messages, bytes, thoughts: 0 }, (bytes - known) / 4);
  }
  expect(window.limitFor(asker)).toBe(100_000);
});

test("a count that stands still tells of the window, also of a model that thinks before each of its calls", () => {
  const window = new ContextWindow();
  const asker = { turnId: "t", outputFolder: "/session" };
  for (const steps of [1, 2, 3, 4]) {
    const messages = Array(steps).fill(40_000);
    window.noteCount(asker, { messages, bytes: steps * 40_000, thoughts: steps * 2_000 }, 30_000);
  }
  expect(window.limitFor(asker)).toBe(30_000);
});
