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
