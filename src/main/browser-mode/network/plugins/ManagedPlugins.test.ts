/*
 * Runs whole preparations through ManagedPlugins, with packages made in memory, a mocked download
 * and a real extraction worker, in a temporary user data folder. setUp wires these together and
 * hands out what a test steers: with held downloads, launches can be cancelled or time out at a
 * known point before letDownloadsArrive lets them go on. Outcomes are compared as short strings,
 * and the staging folder and the number of downloads show what went on behind them.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { signCrx3, zipOf } from "@korvane/local-services";
import { afterAll, expect, test, vi } from "vitest";
import { raceWithSignal } from "#shared/failures/raceWithSignal.ts";
import { temporaryFolder } from "../../../app/temporaryFolder.fixture.ts";
import type { ManagedBrowserPlugin } from "./ManagedBrowserPlugin.ts";
import { type ManagedPluginPrepareResult, ManagedPlugins, type PrepareOptions } from "./ManagedPlugins.ts";
import { cacheEntryPath } from "./pluginCache.ts";
import { buildExtractionWorker, makePlugin, manifestFile, manifestKeyOf, newEcKey } from "./plugins.fixture.ts";

const workerFolder = mkdtempSync(join(tmpdir(), "korvane-worker-"));
const builtWorker = await buildExtractionWorker(workerFolder);
afterAll(() => rmSync(workerFolder, { recursive: true }));

const outcomeOf = (result: ManagedPluginPrepareResult) =>
  result.status === "prepared" ? "prepared" : `${result.code.replace("BROWSER_PLUGIN_", "")}: ${result.message}`;

/** With `held`, downloads arrive only after `letDownloadsArrive`. */
function setUp(packages: ReturnType<typeof makePlugin>[], { held = false, workerPath = builtWorker } = {}) {
  const userDataPath = temporaryFolder();
  let letDownloadsArrive = () => {};
  const arrival = new Promise<void>((resolve) => {
    letDownloadsArrive = resolve;
  });
  // The promise's executor has already run by now, so this is the real resolve and not the empty
  // function above.
  if (!held) letDownloadsArrive();
  const download = vi.fn(async (url: string, signal: AbortSignal) => {
    // A held download has to reject on abort as a real one does, or a cancelled installation would
    // never settle and its launch would wait for it.
    await raceWithSignal(arrival, signal);
    return packages.find(({ plugin }) => plugin.downloadUrl === url)?.bytes ?? Buffer.alloc(0);
  });
  const managed = new ManagedPlugins({ workerPath, extraCaPath: "", download });
  const prepare = async (plugins: ManagedBrowserPlugin[], options: Partial<PrepareOptions> = {}) =>
    (await managed.prepareManagedPlugins(plugins, { userDataPath, launchId: "launch", ...options })).map(outcomeOf);
  const staged = () => readdirSync(join(userDataPath, "browser-mode", "managed-plugins-staging"));
  // The download isn't called in the same tick as prepare: clearing old staging folders and
  // looking into the cache come first.
  const downloadsBegun = (count: number) =>
    vi.waitFor(() => expect(download).toHaveBeenCalledTimes(count), { timeout: 15_000 });
  return { userDataPath, managed, download, prepare, staged, letDownloadsArrive, downloadsBegun };
}

test("two launches share one download, and the cancelling of the first doesn't end it", async () => {
  const made = makePlugin("a");
  const { prepare, download, downloadsBegun, letDownloadsArrive, staged, userDataPath } = setUp([made], { held: true });
  mkdirSync(join(userDataPath, "browser-mode/managed-plugins-staging/of-a-killed-run/x"), { recursive: true });
  const first = new AbortController();
  const cancelled = prepare([made.plugin], { signal: first.signal });
  await downloadsBegun(1);
  // Both have joined by the time these calls return, as nothing is awaited before a launch
  // subscribes. The abort below therefore finds two others waiting.
  const others = [prepare([made.plugin]), prepare([made.plugin])];
  // Only the extension ID differs, so the cache path is the same and leads to the running
  // preparation, which belongs to another ID.
  expect(await prepare([{ ...made.plugin, extensionId: "a".repeat(32) }])).toEqual([
    "IDENTITY_MISMATCH: Conflicting managed browser plugin cache identities",
  ]);

  first.abort();
  expect(await cancelled).toEqual(["CANCELLED: Managed browser plugin preparation cancelled"]);
  letDownloadsArrive();
  expect(await Promise.all(others)).toEqual([["prepared"], ["prepared"]]);
  expect([download.mock.calls.length, staged()]).toEqual([1, []]);
});

test("the last launch to give up ends the download; the next begins anew, and once ready can't be cancelled", async () => {
  const made = makePlugin("a");
  const { prepare, download, downloadsBegun, letDownloadsArrive, staged } = setUp([made], { held: true });
  const [first, next] = [new AbortController(), new AbortController()];
  const cancelled = prepare([made.plugin], { signal: first.signal });
  await downloadsBegun(1);
  first.abort();
  await cancelled;
  // No waiting is needed here: the last launch to leave gets its result only after the aborted
  // installation has settled and removed its folder.
  expect([download.mock.calls[0]?.[1].aborted, staged()]).toEqual([true, []]);

  letDownloadsArrive();
  const onProgress: PrepareOptions["onProgress"] = (_plugin, state) => {
    // The item's time limit is lifted just before "ready" is passed on, so this abort no longer
    // reaches the plugin. The error below is swallowed for each state.
    if (state === "ready") next.abort();
    throw new Error("A faulty watcher");
  };
  expect(await prepare([made.plugin], { signal: next.signal, onProgress })).toEqual(["prepared"]);
});

test("a download that takes longer than a launch waits for it is there at the next launch", async () => {
  const made = makePlugin("a");
  const { prepare, download, letDownloadsArrive, staged } = setUp([made], { held: true });
  const timedOut = ["PREPARE_TIMEOUT: Managed browser plugin preparation timed out"];
  expect(await prepare([made.plugin], { budgets: { itemTimeoutMs: 50 } })).toEqual(timedOut);
  // A launch that joins after the timeout and is cancelled mustn't end the download, which no
  // longer depends on anyone waiting.
  const closed = new AbortController();
  const cancelled = prepare([made.plugin], { signal: closed.signal });
  closed.abort();
  await cancelled;

  letDownloadsArrive();
  await vi.waitFor(() => expect(staged()).toEqual([]), { timeout: 15_000 });
  expect(await prepare([made.plugin])).toEqual(["prepared"]);
  expect(download).toHaveBeenCalledOnce();
});

test("four plugins are prepared at a time, each and all within their time", async () => {
  const packages = [..."abcdef"].map((id) => makePlugin(id));
  const plugins = packages.map(({ plugin }) => plugin);
  const { prepare } = setUp(packages, { held: true });
  const onProgress = vi.fn();
  // Nine lanes are cut down to four. The downloads stay held, so the 50 ms run out with four
  // plugins under way and two not yet begun.
  const batch = prepare(plugins, { budgets: { totalTimeoutMs: 50, concurrency: 9 }, onProgress });
  // Read without an await: each lane announces its first plugin synchronously, and a fifth
  // "pending" would need a lane to be free.
  expect(onProgress.mock.calls).toEqual(plugins.slice(0, 4).map((plugin) => [plugin, "pending"]));
  expect(await batch).toEqual(plugins.map(() => "PREPARE_TIMEOUT: Managed browser plugin batch preparation timed out"));
  expect(onProgress).toHaveBeenCalledWith(plugins[5], "timed_out", "BROWSER_PLUGIN_PREPARE_TIMEOUT");

  expect(await prepare(plugins, { budgets: { itemTimeoutMs: 20 } })).toEqual(
    plugins.map(() => "PREPARE_TIMEOUT: Managed browser plugin preparation timed out"),
  );
});

test("each faulty plugin fails for its own reason, beside the good ones, and leaves nothing in the cache", async () => {
  const zipped = (id: string, fields: (key: string) => object) => {
    const key = newEcKey();
    return makePlugin(id, key, zipOf([manifestFile(fields(manifestKeyOf(key)))]));
  };
  const signed = (id: string, files: Parameters<typeof zipOf>[0], key = newEcKey()) =>
    makePlugin(id, key, signCrx3(zipOf(files), key));
  const delivery = "IDENTITY_MISMATCH: Managed browser plugin delivery integrity mismatch";
  const manifest = "IDENTITY_MISMATCH: Managed browser plugin manifest identity is invalid";
  const duplicate = "VERSION_UNAVAILABLE: Duplicate managed browser plugin identity";
  const twinKey = newEcKey();
  // Each row holds a package, what is changed in its configuration, and the outcome. A signature
  // or a digest alone is enough, but "unvouched" has neither: its manifest key matches and it is
  // still refused. The twins share a key and thus an identity, and both fail, not just the second.
  const cases: [ReturnType<typeof makePlugin>, Partial<ManagedBrowserPlugin>, string][] = [
    [zipped("good-zip", (key) => ({ key })), {}, "prepared"],
    [makePlugin("good-signed"), { archiveSha256: undefined }, "prepared"],
    [zipped("unvouched", (key) => ({ key })), { archiveSha256: undefined }, delivery],
    [makePlugin("digest"), { archiveSha256: "0".repeat(64) }, delivery],
    [makePlugin("size"), { archiveSizeBytes: 1 }, delivery],
    [makePlugin("version"), { version: "2.0" }, manifest],
    [zipped("keyless", () => ({})), {}, manifest],
    [zipped("spaced-key", (key) => ({ key: `${key}    ` })), {}, manifest],
    [signed("foreign-key", [manifestFile({ key: manifestKeyOf(newEcKey()) })]), {}, manifest],
    [signed("no-manifest", [{ name: "a.js", content: "" }]), {}, manifest],
    [
      signed("escape", [{ name: "../a", content: "" }]),
      {},
      "PREPARE_FAILED: Unable to extract managed browser plugin ZIP",
    ],
    [makePlugin("comma"), { version: "1,0" }, "VERSION_UNAVAILABLE: Invalid managed browser plugin configuration"],
    [makePlugin("twin", twinKey), {}, duplicate],
    [makePlugin("other-twin", twinKey), {}, duplicate],
  ];
  const { prepare, userDataPath, staged } = setUp(cases.map(([made]) => made));
  const outcomes = await prepare(cases.map(([{ plugin }, change]) => ({ ...plugin, ...change })));
  expect(outcomes).toEqual(cases.map(([, , outcome]) => outcome));
  expect(readdirSync(join(userDataPath, "browser-mode", "managed-plugins"))).toEqual(["good-signed", "good-zip"]);
  expect(staged()).toEqual([]);

  // Chromium's --load-extension takes its folders separated by commas, so a path with a comma
  // would be read as two.
  expect(await prepare([makePlugin("a").plugin], { userDataPath: join(userDataPath, "Lee, Ann") })).toEqual([
    "VERSION_UNAVAILABLE: Managed browser plugin cache path cannot be used by Chromium",
  ]);
});

test("a complete entry is reused if it is what it claims; an incomplete one is replaced unless a browser uses it", async () => {
  const made = makePlugin("a");
  const { prepare, managed, download, userDataPath } = setUp([made]);
  const path = cacheEntryPath(userDataPath, made.plugin);
  const metadataPath = join(path, ".metadata.json");
  await prepare([made.plugin]);
  const metadata = readFileSync(metadataPath, "utf8");

  // The entry still counts as complete, so verifying it writes the metadata again and the download
  // count stays at one.
  rmSync(metadataPath);
  expect(await prepare([made.plugin])).toEqual(["prepared"]);
  expect([readFileSync(metadataPath, "utf8"), download.mock.calls.length]).toEqual([metadata, 1]);

  // With a lease, the damaged entry can't be replaced and its own error comes through; once
  // released, the same entry is downloaded afresh.
  writeFileSync(metadataPath, metadata.replace('"1.0"', '"1.1"'));
  const releaseDamaged = managed.acquirePluginPathLeases([path]);
  expect(await prepare([made.plugin])).toEqual(["IDENTITY_MISMATCH: Managed browser plugin cache metadata is invalid"]);
  releaseDamaged();
  expect(await prepare([made.plugin])).toEqual(["prepared"]);
  // What a power cut leaves of a file that wasn't flushed.
  writeFileSync(join(path, "manifest.json"), "");
  expect(await prepare([made.plugin])).toEqual(["prepared"]);
  // Three downloads: the first installation, the altered metadata and the emptied manifest. The
  // attempt under a lease ended before its download.
  expect([readFileSync(metadataPath, "utf8"), download.mock.calls.length]).toEqual([metadata, 3]);

  const inUse = ["PREPARE_FAILED: An active browser is using an unavailable managed plugin cache"];
  const [releaseOne, releaseOther] = [managed.acquirePluginPathLeases([path]), managed.acquirePluginPathLeases([path])];
  // Without a digest the entry's folder is the one around the leased folder, and replacing it
  // would take that one along.
  expect(await prepare([{ ...made.plugin, archiveSha256: undefined }])).toEqual(inUse);
  rmSync(join(path, ".ready"));
  mkdirSync(join(path, "leftover"));
  releaseOne();
  // A second release of the same lease mustn't take away the other one, which still protects the
  // folder.
  releaseOne();
  expect(await prepare([made.plugin])).toEqual(inUse);
  releaseOther();

  let releaseLate = () => {};
  // Taken after the check that precedes the download, so only the check right before the move can
  // notice it.
  const leaseMeanwhile: PrepareOptions["onProgress"] = (_plugin, state) => {
    if (state === "extracting") releaseLate = managed.acquirePluginPathLeases([path]);
  };
  expect(await prepare([made.plugin], { onProgress: leaseMeanwhile })).toEqual([
    "PREPARE_FAILED: An active browser is using the managed plugin cache",
  ]);
  releaseLate();
  expect(await prepare([made.plugin])).toEqual(["prepared"]);
  expect(existsSync(join(path, "leftover"))).toBe(false);
});

test("a worker that ends without a word fails its plugin, and one that hangs is ended with its launch", async () => {
  const made = makePlugin("a");
  const workerPath = join(temporaryFolder(), "worker.cjs");
  const { prepare, staged } = setUp([made], { workerPath });
  // An empty script exits with code 0 but sends no answer, and the exit code alone doesn't count
  // as success.
  writeFileSync(workerPath, "");
  expect(await prepare([made.plugin])).toEqual([
    "PREPARE_FAILED: Managed browser plugin extraction worker stopped unexpectedly",
  ]);

  // Deleting its own script is the worker's sign that it runs; after that it blocks its thread, so
  // only termination can end it.
  writeFileSync(workerPath, 'require("node:fs").rmSync(__filename); for (;;);');
  const launch = new AbortController();
  const hanging = prepare([made.plugin], { signal: launch.signal });
  await vi.waitUntil(() => !existsSync(workerPath), { timeout: 15_000 });
  launch.abort();
  expect([await hanging, staged()]).toEqual([["CANCELLED: Managed browser plugin preparation cancelled"], []]);
});
