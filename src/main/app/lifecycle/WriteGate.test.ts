/*
 * Checks how writes and transfers that overlap hold each other up or are refused.
 */
import { expect, test } from "vitest";
import { WriteGate } from "./WriteGate.ts";

test("entering refuses new writes at once and waits for those in flight, even failing ones", async () => {
  const gate = new WriteGate();
  const order: string[] = [];
  let failWrite = () => {};
  const slowWrite = new Promise((_, reject) => {
    failWrite = () => reject(new Error("disk full"));
  });
  const write = gate.runWrite(() => slowWrite);
  // The slow write was counted before its first await, so this enter closes the gate at once and
  // then waits for it.
  const entered = gate.enter().then(() => order.push("entered"));

  await expect(gate.runWrite(() => order.push("late write"))).rejects.toThrow("Data transfer is in progress.");
  await expect(gate.enter()).rejects.toThrow("Data transfer is already in progress");
  order.push("write ends");
  failWrite();

  await expect(write).rejects.toThrow("disk full");
  await entered;
  expect(order).toEqual(["write ends", "entered"]);
});

test("an old release doesn't open the gate under the next transfer", async () => {
  const gate = new WriteGate();
  const release = await gate.enter();
  release();
  expect(await gate.runWrite(() => "written")).toBe("written");

  await gate.enter();
  // The release is wrapped in a once, so this second call leaves the new transfer's flag alone.
  release();
  expect(() => gate.assertWritable()).toThrow();
});
