import { expect, test } from "vitest";
import { ContextWindow } from "./ContextWindow.ts";

test("after a restart amid a turn with long thoughts, the next turn isn't taken for as long as that one", () => {
  const window = new ContextWindow();
  const asker = { turnId: "t", outputFolder: "/session" };
  const sizeOf = (bytes: number, hasThoughts: boolean) => ({ messages: [bytes], bytes, hasThoughts });
  window.noteCount(asker, sizeOf(60_000, true), 60_000);
  expect(window.reading(asker, sizeOf(62_000, true)).tokens).toBeLessThan(62_000);
  expect(window.reading(asker, sizeOf(62_000, false)).tokens).toBeLessThan(20_000);
});

test("a count that falls with the tools of plan mode, and then grows, says nothing of the window", () => {
  const window = new ContextWindow();
  const asker = { turnId: "t", outputFolder: "/session" };
  const note = (messages: number[], tools: number) => {
    const bytes = messages.reduce((all, one) => all + one, tools);
    window.noteCount(asker, { messages, bytes, hasThoughts: false }, bytes / 4);
  };
  note([40_000], 20_000);
  for (const steps of [1, 2, 3, 4]) note([40_000, ...Array(steps).fill(500)], 12_000);
  expect(window.limitFor(asker)).toBe(100_000);
});
