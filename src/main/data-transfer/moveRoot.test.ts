/*
 * Checks how `moveRoot` cleans up when its fallback of copying fails halfway.
 */
import { mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { cp, rename } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../app/temporaryFolder.fixture.ts";
import { moveRoot } from "./moveRoot.ts";

// Spying keeps the real functions, so everything but the two calls replaced below works on real
// files.
vi.mock("node:fs/promises", { spy: true });

test("a copy to another disk that runs out of room leaves nothing there, and the original whole", async () => {
  const folder = temporaryFolder();
  const [from, to] = [join(folder, "large/downloads"), join(folder, "small/downloads")];
  mkdirSync(from, { recursive: true });
  writeFileSync(join(from, "orders.csv"), "1");
  // EXDEV is what sends `moveRoot` from renaming to copying.
  vi.mocked(rename).mockRejectedValueOnce(Object.assign(new Error("Another disk"), { code: "EXDEV" }));
  // Leaves a partial copy behind before it fails, so that there is something to clean up.
  vi.mocked(cp).mockImplementationOnce(async (_from, copy) => {
    mkdirSync(`${copy}`);
    writeFileSync(join(`${copy}`, "orders.csv"), "half");
    throw Object.assign(new Error("No space left"), { code: "ENOSPC" });
  });
  await expect(moveRoot(from, to)).rejects.toMatchObject({ code: "ENOSPC" });
  // The empty list also rules out a leftover under the copy's temporary name.
  expect([readdirSync(from), readdirSync(join(folder, "small"))]).toEqual([["orders.csv"], []]);
});
