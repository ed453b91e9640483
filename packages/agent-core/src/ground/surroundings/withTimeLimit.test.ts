import { setTimeout } from "node:timers/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { expect, test } from "vitest";
import { withTimeLimit } from "./withTimeLimit.ts";

test("the limit still strikes after a garbage collection", async () => {
  setFlagsFromString("--expose-gc");
  const collectGarbage = runInNewContext("gc");
  const signal = withTimeLimit(200, new AbortController().signal);
  // A weakly held object is safe until the task that made it is over.
  await setTimeout(1);
  collectGarbage();
  await expect.poll(() => signal.reason?.name, { timeout: 10_000 }).toBe("TimeoutError");
});
