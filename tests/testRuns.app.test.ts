/*
 * Starts a build that tests itself and reads the results from its log and output. The first run
 * tries the browser tools; the second gives errands to a plain browser and to a store, whose
 * browser this test kills on the way. The kill has to fall into the second run, so the test waits
 * for the store to start once more before it looks for the process.
 */
import { BROWSER_TOOLS } from "@korvane/protocol";
import { beforeAll, expect, test } from "vitest";
import { resolveStoreProfileDir } from "../src/main/browser-mode/runtime/profile/browserFolders.ts";
import { buildFor } from "./buildFirst.ts";
import { launchKorvane } from "./launchKorvane.ts";
import { findProcess } from "./processWatching.ts";
import { storeEvents } from "./storesInWindow.ts";

const SLOW = { timeout: 150_000 };

beforeAll(() => buildFor({ BROWSER_MODE_TEST: "1" }));

test("the application tries its browser tools, and a run tells when a browser is killed under it", async () => {
  const app = await launchKorvane({ env: { BROWSER_MODE_TEST: "1", BROWSER_MODE_EVAL: "1" }, signIn: true });
  const told = () => app.log().find(({ message }) => /^\[E2E\] \d/.test(message))?.message;
  await expect.poll(told, SLOW).toBeDefined();
  const [summary, ...lines] = told()?.split("\n") ?? [];
  // Every tool counts twice in the summary, so 30 tools would have to give "60/60 passed".
  const all = 2 * Object.keys(BROWSER_TOOLS).length;
  expect([summary, lines.filter((line) => !line.includes("✓"))]).toEqual([`[E2E] ${all}/${all} passed`, []]);

  // The second run comes after the first, and starts the store anew.
  const starts = async () =>
    (await storeEvents(app.page, "s1")).filter(({ type }) => type === "runtime:running").length;
  // Counted after the first run has reported, so a higher count means a new start.
  const before = await starts();
  await expect.poll(starts, SLOW).toBeGreaterThan(before);
  const profile = resolveStoreProfileDir(app.paths.userDataDir, { companyId: "c1", storeId: "s1" });
  process.kill(Number(findProcess(app, profile)), "SIGKILL");
  await expect.poll(app.output, SLOW).toContain("[Eval] 评估完成");
  // Keeps the result lines, plus indented reasons that begin with "The browser" or "CDP". The kill
  // costs one try of three and leaves one reason; the errands after it succeed in full again.
  expect(app.output().match(/\[Eval\] \d.*|^ {4}(?=The browser|CDP).*/gm)).toEqual([
    ...["find a price", "fill in an order", "download the orders"].map((errand) =>
      expect.stringContaining(`3/3 ${errand} in plain browser`),
    ),
    expect.stringContaining("2/3 find a price in store s1"),
    expect.stringMatching(/closed/),
    expect.stringContaining("3/3 fill in an order in store s1"),
    expect.stringContaining("3/3 download the orders in store s1"),
  ]);
}, 400_000);
