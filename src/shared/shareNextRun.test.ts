import { expect, test } from "vitest";
import { shareNextRun } from "./shareNextRun.ts";

test("those who come while a run is under way share the next one, also after a failure", async () => {
  const ends: ((error?: Error) => void)[] = [];
  const ask = shareNextRun(
    () => new Promise((resolve, reject) => ends.push((error) => (error ? reject(error) : resolve(ends.length)))),
  );
  const outcomes = Promise.allSettled([ask(), new Promise(setImmediate).then(() => Promise.all([ask(), ask()]))]);
  await new Promise(setImmediate);
  expect(ends).toHaveLength(1);
  ends[0]?.(new Error("Unreadable"));
  await new Promise(setImmediate);
  ends[1]?.();
  expect(await outcomes).toMatchObject([{ status: "rejected" }, { value: [2, 2] }]);
  expect(ends).toHaveLength(2);
});
