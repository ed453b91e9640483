/*
 * Checks the limit on unconfirmed texts with a page that confirms only when told to.
 */
import { setImmediate } from "node:timers/promises";
import { expect, test } from "vitest";
import { Outbox } from "./Outbox.ts";
import { joinPieces, LINE_END } from "./pieces.ts";

test("while the page is behind, messages wait and then travel together, in order", async () => {
  const texts: string[][] = [];
  const confirmations: (() => void)[] = [];
  const takePiece = joinPieces((text) => texts.push(text.split(LINE_END)));
  const outbox = new Outbox();
  outbox.open((piece) => {
    takePiece(piece);
    return new Promise<void>((resolve) => confirmations.push(resolve));
  });

  for (const line of ["a", "b", "c", "d", "e"]) {
    outbox.add(line);
    // Ends the turn, so that each line would travel alone if the page kept up.
    await setImmediate();
  }
  expect(texts).toEqual([["a"], ["b"]]);

  // One confirmation frees one of two places, and the three waiting lines share it.
  confirmations[0]?.();
  await setImmediate();
  expect(texts).toEqual([["a"], ["b"], ["c", "d", "e"]]);
});
