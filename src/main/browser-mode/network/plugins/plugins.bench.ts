/*
 * Measures how long `ManagedPlugins` takes to prepare a large signed plugin, with and without a
 * cache, and how long the main loop stalls meanwhile. The package is built once, and `download`
 * hands over its bytes from memory, so the figures hold no network time.
 */
import { randomBytes } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { buffer } from "node:stream/consumers";
import { signCrx3 } from "@korvane/local-services";
import { ZipFile } from "yazl";
import { fastestMs } from "#shared/fastestMs.fixture.ts";
import { ManagedPlugins } from "./ManagedPlugins.ts";
import { buildExtractionWorker, makePlugin, manifestFile, newRsaKey } from "./plugins.fixture.ts";

const FILES = 1000;
const FILE_BYTES = 50 * 1024;

export default async function measure() {
  const home = mkdtempSync(join(tmpdir(), "korvane-bench-"));
  const key = newRsaKey();
  const { plugin, bytes } = makePlugin("large", key, signCrx3(await largeArchive(), key));
  const workerPath = await buildExtractionWorker(home);
  const plugins = new ManagedPlugins({ workerPath, extraCaPath: "", download: async () => bytes });
  async function prepare(userDataPath: string): Promise<void> {
    const [result] = await plugins.prepareManagedPlugins([plugin], { userDataPath, launchId: "bench" });
    // A refusal comes as a result, not as a rejection. Unthrown, it would be timed as a very quick
    // run.
    if (result?.status !== "prepared") throw new Error(result?.message);
  }

  try {
    // Fills the cache in `home` for the last figure, and keeps first-run costs out of the others.
    await prepare(home);
    // Counts in nanoseconds, hence the division by 1e6 below.
    const stalls = monitorEventLoopDelay({ resolution: 1 });
    stalls.enable();
    // A new profile folder for each run, so that none finds an earlier one's cache.
    const firstTime = await fastestMs(() => prepare(mkdtempSync(join(home, "profile-"))), 3);
    stalls.disable();
    const what = "a plugin of 50 MB in 1,000 files";
    return [
      { what: `${what}: verified and unpacked`, value: firstTime, unit: "ms" },
      { what: `${what}: longest stall of the main loop`, value: stalls.max / 1e6, unit: "ms", goal: 50 },
      { what: `${what}: from the cache`, value: await fastestMs(() => prepare(home)), unit: "ms", goal: 10 },
    ];
  } finally {
    rmSync(home, { recursive: true });
  }
}

function largeArchive(): Promise<Buffer> {
  const zip = new ZipFile();
  const { name, content } = manifestFile();
  zip.addBuffer(Buffer.from(content), name);
  // Random bytes hardly compress, so the archive stays near 1000 * 51,200 = 51,200,000 bytes.
  for (let file = 0; file < FILES; file++) zip.addBuffer(randomBytes(FILE_BYTES), `files/${file}.bin`);
  zip.end();
  return buffer(zip.outputStream);
}
