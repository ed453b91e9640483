import { expect, test } from "vitest";
import { ContextWindow } from "./ContextWindow.ts";

test("after a restart amid a turn with long thoughts, the next turn isn't taken for as long as that one", () => {
  const window = new ContextWindow();
  const asker = { turnId: "t", outputFolder: "/session" };
  const sizeOf = (bytes: number, thoughts: number) => ({ bytes, instructions: 0, thoughts });
  window.noteCount(asker, sizeOf(60_000, 200_000), 60_000);
  expect(window.reading(asker, sizeOf(62_000, 200_000)).tokens).toBeLessThan(62_000);
  expect(window.reading(asker, sizeOf(62_000, 0)).tokens).toBeLessThan(20_000);
});
