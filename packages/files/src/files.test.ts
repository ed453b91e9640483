/*
 * Tests the file helpers on a real temporary folder, made afresh for each test. It covers
 * replacing a file, retrying, the capped journal and deleting a folder. Only the retries run on
 * fake timers, which the clean-up resets. Permissions matter in the last test, so it gives up
 * root's rights while it works.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import {
  CappedJournal,
  readJsonFile,
  removeFolder,
  replaceFile,
  replaceFileSync,
  retryTransientFileOp,
} from "./index.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "korvane-files-"));
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(folder, { recursive: true });
});

describe.each([replaceFile, replaceFileSync])("$name", (replace) => {
  test("replaces content and permissions, in a folder that it makes", async () => {
    // Each of these characters takes three bytes in UTF-8, so the name has 80 × 3 + 5 = 245. A
    // temporary name that appended a UUID to it would pass the 255 that common file systems allow.
    const path = join(folder, "new", `${"长".repeat(80)}.json`);
    await replace(path, "[1]");
    await replace(path, "[2]", { mode: 0o600 });
    expect([readJsonFile(path), statSync(path).mode & 0o777]).toEqual([[2], 0o600]);
  });

  test("leaves nothing behind when it fails", async () => {
    mkdirSync(join(folder, "taken"));
    // The async wrapper turns what `replaceFileSync` throws into a rejection, so one expectation
    // serves both.
    await expect(async () => replace(join(folder, "taken"), "x")).rejects.toMatchObject({ code: "EISDIR" });
    expect(readdirSync(folder)).toEqual(["taken"]);
  });
});

// The wait doubles from 100 ms and stays at 1000 from the fifth on: 100, 200, 400, 800, 1000.
// Eight retries make nine tries. ENOENT isn't transient, so it fails at once.
test.each([
  ["EBUSY", [0, 100, 300, 700, 1500, 2500, 3500, 4500, 5500]],
  ["ENOENT", [0]],
])("an operation that keeps failing with %s is tried at %j ms", async (code, expected) => {
  vi.useFakeTimers({ now: 0 });
  const times: number[] = [];
  const failing = retryTransientFileOp(async () => {
    times.push(Date.now());
    throw Object.assign(new Error(code), { code });
  });
  // Both at once: the operation settles only while the fake timers run, and its rejection needs a
  // handler by then.
  await Promise.all([expect(failing).rejects.toThrow(code), vi.runAllTimersAsync()]);
  expect(times).toEqual(expected);
});

test("a journal starts again instead of outgrowing its cap", () => {
  const path = join(folder, "journal.jsonl");
  const journal = new CappedJournal(path, 100, () => 0);
  // A line has 47 bytes. Two make 94, a third would make 141 and pass the cap of 100, so the file
  // is emptied first.
  for (const n of [1, 2, 3]) journal.append({ n });
  expect(readFileSync(path, "utf8")).toBe('{"timestamp":"1970-01-01T00:00:00.000Z","n":3}\n');
});

/** Root may delete everything. */
async function asOrdinaryUser(work: () => Promise<void>): Promise<void> {
  // `mkdtempSync` lets only its owner in, and the other user has to create folders here.
  chmodSync(folder, 0o777);
  const isRoot = process.getuid?.() === 0;
  if (isRoot) process.seteuid?.("nobody");
  await work().finally(() => isRoot && process.seteuid?.("root"));
}

test("a folder is deleted with what may not be written in it, but not what a link in it leads to", async () => {
  const [gone, kept] = [join(folder, "gone"), join(folder, "kept")];
  await asOrdinaryUser(async () => {
    for (const path of [join(gone, "locked/inner"), kept]) mkdirSync(path, { recursive: true });
    writeFileSync(join(gone, "locked/inner/a"), "");
    symlinkSync(kept, join(gone, "locked/link"));
    // 0o500 allows reading and entering but not writing, so deleting what is inside fails until
    // the folder is unlocked.
    for (const path of [join(gone, "locked/inner"), join(gone, "locked"), kept]) chmodSync(path, 0o500);
    await removeFolder(gone);
  });
  // Unchanged permissions on `kept` show that unlocking didn't follow the link either.
  expect([existsSync(gone), existsSync(kept) && statSync(kept).mode & 0o777]).toEqual([false, 0o500]);
});
