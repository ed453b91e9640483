/*
 * Drives the updater through the requests and events that a page would use, and checks the
 * folders, the journal and the exit code it leaves. Each test installs release 1.0.0 in a home of
 * its own, mostly publishes a newer one, and launches the application. Troubles are put in place
 * before the step that should meet them. Downloads and installations go on after their request has
 * been answered, so their results are waited for. The last group writes the marker of a missed
 * update by hand instead of installing one.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { eventually, installRelease } from "./updater.fixture.ts";

test("an optional update is offered, downloaded, installed by one link, and verified by the next launch", async () => {
  const { root, paths, publish, launch } = await installRelease();
  publish("2.0.0");
  const first = await launch();
  expect(await first.request("get-snapshot")).toEqual({ revision: 0, phase: "idle", mandatory: false });
  first.start();
  const ids = await first.getUpdate();
  expect(first.heard("available")).toMatchObject([{ version: "2.0.0", mandatory: false, ...ids }]);
  expect(await first.until("downloaded")).toMatchObject({ version: "2.0.0", releaseNotes: "What is new in 2.0.0" });
  expect(first.heard("download-progress").at(-1)).toMatchObject({ percent: 100 });
  expect(await first.request("get-snapshot")).toMatchObject({ phase: "downloaded", version: "2.0.0" });
  // The download has changed nothing in the installation; only the install request below moves the
  // link.
  expect(readlinkSync(join(root, "current"))).toBe("1.0.0");

  // A wrong session is turned away without starting anything, since the right one is still
  // accepted next. The repeated request then finds the installation under way and must not begin a
  // second one.
  expect(await first.request("install", { updateSessionId: "another" })).toEqual({ status: "stale-session" });
  expect(await first.request("install", ids)).toEqual({ status: "accepted" });
  expect(await first.request("install", ids)).toEqual({ status: "busy" });
  // The request was accepted before the work was done, so the exit has to be waited for before the
  // folders are looked at.
  await eventually(() => first.shell.exitCode()).toBe(0);
  expect(first.updates.isUpdateQuitStarted()).toBe(true);
  expect(readlinkSync(join(root, "current"))).toBe("2.0.0");
  // The new start goes through the root's path, which is the same for both versions, and not
  // through a version's folder.
  expect(await first.shell.test.recorded()).toMatchObject([{ data: { executable: join(root, "korvane") } }]);
  // This marker is what the next launch is judged by: it runs as 2.0.0, which matches the expected
  // version.
  expect(JSON.parse(readFileSync(paths.pendingUpdatePath, "utf8"))).toMatchObject({
    expectedVersion: "2.0.0",
    currentVersion: "1.0.0",
    attempt: 1,
    helperNonce: expect.stringMatching(/^[0-9a-f]{64}$/),
  });

  const second = await launch({ version: "2.0.0" });
  expect(await second.updates.verifyPendingUpdate()).toEqual({ pendingImmediateUpdateCheck: false });
  expect(existsSync(paths.pendingUpdatePath)).toBe(false);
  expect(second.journal()).toContainEqual(expect.objectContaining({ outcome: "verified", version: "2.0.0" }));
  second.start();
  // The old version and the link to it stay while the new one is on trial. Only the report that a
  // page was served removes them.
  expect(readdirSync(root)).toEqual(["1.0.0", "2.0.0", "current", "previous"]);
  expect(await second.request("is-on-trial")).toBe(true);
  // What a page says wrongly ends nothing.
  await second.tellStartState("done" as "served");
  // Not awaited, as the tidying is seen by its result: the old version and the previous link are
  // gone, and the launcher is there.
  void second.tellStartState("served");
  await eventually(() => readdirSync(root)).toEqual(["2.0.0", "current", "korvane"]);
  expect(await second.request("is-on-trial")).toBe(false);
  expect(await second.request("check")).toEqual({ status: "not-available" });
});

test("a version that works tidies up data and release, each also where the other can't be written", async () => {
  // The first round blocks the removal of the copy, the second the writing of the launcher.
  for (const isReleaseOurs of [true, false]) {
    const { root, paths, launch } = await installRelease();
    const { log, tellStartState } = await launch();
    const copy = `${paths.dbPath}.format-1`;
    // A folder is in the way of the copy's end, or of the new launcher.
    if (isReleaseOurs) mkdirSync(copy);
    else writeFileSync(copy, "");
    if (!isReleaseOurs) mkdirSync(join(root, ".korvane"));
    void tellStartState("served");
    const hasLauncher = () => existsSync(join(root, "korvane"));
    // With the copy blocked, it stays and the launcher appears; with the launcher blocked, the
    // copy goes and there is no launcher. Either way one line is logged, for the half that failed.
    await eventually(() => [log.lines.length, existsSync(copy), hasLauncher()]).toEqual([
      1,
      isReleaseOurs,
      isReleaseOurs,
    ]);
  }
});

const ARCHIVE = "/prod/korvane-2.0.0.tar.gz";

test.each([
  ["the service is down", { fault: { path: ARCHIVE, status: 503 } }, "server"],
  ["the connection breaks", { fault: { path: ARCHIVE, cut: true } }, "network"],
  ["the file isn't what the feed says", { release: { badHash: true } }, "integrity"],
  ["the disk takes nothing", { cache: "a file in the place of the folder" }, "download"],
] as const)("when %s, nothing is installed and the user learns why", async (_what, trouble, code) => {
  const { home, root, services, publish, launch } = await installRelease();
  // Each row names only what it breaks. The defaults give all three names a value, and the row's
  // own come last.
  const { fault, release, cache } = { fault: undefined, release: {}, cache: undefined, ...trouble };
  publish("2.0.0", release);
  if (fault) services.addFault(fault);
  // The launch takes this path as its cache folder, and no folder can be made where a file lies.
  if (cache) writeFileSync(join(home, "cache"), cache);
  const app = await launch();
  app.start();
  const ids = await app.getUpdate();
  // On Linux there is no installer to offer by hand, so the website is the only link.
  const downloadLinks = { website: `${services.url}/en/download/` };
  const failure = { code, mandatory: false, version: "2.0.0", diagnosticId: expect.any(String), downloadLinks, ...ids };
  expect(await app.until("error")).toMatchObject(failure);
  expect(await app.request("get-snapshot")).toMatchObject({ phase: "failed", error: failure });

  // Nothing has been downloaded that could be installed, so this request must end in an error of
  // its own and leave the folders as they were.
  await app.request("install", ids);
  await eventually(() => app.heard("error").at(-1)).toMatchObject({ code: "install", stage: "install" });
  expect(readdirSync(root)).toEqual(["1.0.0", "current"]);
  // No exit code means that the application was not ended by the failed installation.
  expect(app.shell.exitCode()).toBeNull();
  expect(app.journal()).toContainEqual(expect.objectContaining({ code: "UPDATE_DOWNLOAD_FAILED", outcome: "failed" }));
});

test("a download that falls silent for two minutes is given up, and a second try gets through", async () => {
  // Only the two functions that the watchdog uses are faked, so two minutes can pass at once while
  // the other clocks stay real.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const { services, publish, launch } = await installRelease();
  publish("2.0.0");
  // The fault holds for one request, which lets the second try reach the archive.
  services.addFault({ path: ARCHIVE, hang: true, times: 1 });
  const app = await launch();
  app.start();
  const ids = await app.getUpdate();
  // A download that has fallen silent still counts as running until its watchdog ends it.
  expect(await app.request("check")).toEqual({ status: "busy" });
  // Exactly the watchdog's limit for downloads; a millisecond less would leave the timer waiting.
  vi.advanceTimersByTime(120_000);
  expect(await app.until("error")).toMatchObject({ code: "unconfirmed", version: "2.0.0" });
  // The failure hasn't ended the offer, so the same session can be downloaded again.
  await app.request("download", ids);
  expect(await app.until("downloaded")).toMatchObject({ version: "2.0.0" });
  // The work given up by the watchdog goes on unseen and must not report a second error later.
  expect(app.heard("error")).toHaveLength(1);
});

test.each([
  ["fails", { status: 503 }],
  ["finds the same version", {}],
])("a check that %s while the download runs doesn't disturb it", async (_what, outcome) => {
  const { services, publish, launch } = await installRelease();
  publish("2.0.0");
  const app = await launch();
  app.start();
  expect(await app.request("check")).toMatchObject({ status: "available" });
  const { updateSessionId } = await app.request("get-snapshot");
  // The delay keeps the check open until the download has begun, so its answer arrives in the
  // middle of the download.
  services.addFault({ path: "/prod/latest-linux.json", delayMs: 500, ...outcome });
  // Without this the download could finish first, and the phase would be "downloaded" instead of
  // the one looked for.
  services.addFault({ path: ARCHIVE, hang: true });
  // Awaiting the check here would end it before the download starts, and the two would never
  // overlap.
  const checking = app.request("check");
  await app.request("download", { updateSessionId });
  await checking;
  expect(app.heard("error")).toEqual([]);
  expect(await app.request("get-snapshot")).toMatchObject({ phase: "downloading", version: "2.0.0", updateSessionId });
});

test("a feed that doesn't answer in time counts as a failure of the network", async () => {
  const { launch } = await installRelease();
  const app = await launch();
  app.start();
  // A signal that is already aborted, with the error that a real time limit gives, so the test
  // needn't wait for one.
  const tooLate = AbortSignal.abort(new DOMException("The operation was aborted due to timeout", "TimeoutError"));
  const limit = vi.spyOn(AbortSignal, "timeout").mockReturnValue(tooLate);
  onTestFinished(() => limit.mockRestore());
  expect(await app.request("check")).toMatchObject({ status: "error" });
  const failure = { code: "UPDATE_CHECK_FAILED", errorCategory: "network" };
  expect(app.journal()).toContainEqual(expect.objectContaining(failure));
});

test("a mandatory update replaces a downloaded one, and a window that loads later still learns of it", async () => {
  const { publish, launch } = await installRelease();
  publish("2.0.0");
  // As soon as it has been downloaded, a window shows it.
  let mayArrive = false;
  // Taken before the spy is set; the mock would otherwise call itself.
  const { fetch } = globalThis;
  const held = vi.spyOn(globalThis, "fetch").mockImplementation(async (...request) => {
    // Holds back only the second archive, so that the time between its offer and its arrival can
    // be looked at.
    if (`${request[0]}`.endsWith("3.0.0.tar.gz")) await vi.waitUntil(() => mayArrive, 15_000);
    return fetch(...request);
  });
  onTestFinished(() => held.mockRestore());
  const app = await launch();
  const { triggerImmediateCheck } = app.start();
  await app.getUpdate();
  await app.until("downloaded");
  publish("3.0.0", { mandatory: true });
  triggerImmediateCheck?.();
  // One offer for each version. No download is requested for 3.0.0, yet it arrives below: a
  // mandatory update is fetched without the user's consent.
  await eventually(() => app.heard("available")).toHaveLength(2);
  // A window that loads now has missed the offer and can learn of it from this notice, which is
  // gone once the download is complete.
  expect(app.updates.getPendingMandatoryUpdateNotice()).toMatchObject({ version: "3.0.0" });
  mayArrive = true;
  await eventually(() => app.heard("downloaded").at(-1)).toMatchObject({ version: "3.0.0", mandatory: true });
  expect(await app.request("get-snapshot")).toMatchObject({ phase: "downloaded", version: "3.0.0", mandatory: true });
  expect(app.updates.getPendingMandatoryUpdateNotice()).toBeNull();
});

test("where the application can't be exchanged, the installation fails with the way to the download page", async () => {
  const { root, publish, launch } = await installRelease();
  // The installation works by moving this link, and without it there is nothing to exchange.
  rmSync(join(root, "current"));
  publish("2.0.0");
  const app = await launch();
  app.start();
  const ids = await app.getUpdate();
  await app.until("downloaded");
  await app.request("install", ids);
  expect(await app.until("error")).toMatchObject({ stage: "install", downloadLinks: { website: expect.any(String) } });
  // The flag must not stay set after a failure, or a later quit would pass for one that installs
  // an update.
  expect(app.updates.isUpdateQuitStarted()).toBe(false);
});

// The last column is the mandatory flag that the error should carry. The text "yes" isn't a proper
// boolean but still makes it true, even though the manifest is refused; the second manifest has no
// flag and gives false.
test.each([
  ["a manifest that says nothing more than that it must be installed", { mandatory: "yes" }, true],
  [
    "one whose digest is written in hex",
    { version: "2.0.0", files: [{ url: "a", size: 1, sha512: "0".repeat(128) }] },
    false,
  ],
])("%s is refused", async (_what, body, mandatory) => {
  const { services, launch } = await installRelease();
  services.addFault({ path: "/prod/latest-linux.json", status: 200, body });
  const app = await launch();
  app.start();
  expect(await app.request("check")).toMatchObject({ status: "error" });
  expect(await app.until("error")).toMatchObject({ code: "manifest-invalid", mandatory });
});

describe("a mandatory update that didn't arrive", () => {
  async function missUpdate() {
    const release = await installRelease();
    const firstAttemptAt = "2026-01-02T03:04:05.678Z";
    const ids = { attemptId: "attempt-1", updateSessionId: "session-1" };
    // The launch runs as 1.0.0, so the versions don't match. There is no time of installation,
    // which would let an optional update be dropped; being mandatory keeps this one. Without a
    // nonce, no helper is asked.
    const marker = { expectedVersion: "2.0.0", mandatory: true, attempt: 2, channel: "prod", firstAttemptAt, ...ids };
    writeFileSync(release.paths.pendingUpdatePath, JSON.stringify(marker));
    return { ...release, app: await release.launch() };
  }

  test("is asked about at the next start, and tried again", async () => {
    const { app, paths } = await missUpdate();
    // Button 1 is the retry, because the website is the only link before it.
    await app.shell.test.answer("message", 1);
    expect(await app.updates.verifyPendingUpdate()).toEqual({ pendingImmediateUpdateCheck: true });
    const [{ data: box } = { data: null }] = await app.shell.test.recorded();
    expect(box).toMatchObject({
      title: "Update not completed",
      detail: "Attempted 2 time(s) since 2026-01-02T03:04:05.678Z. Support reference: attempt-1",
      buttons: ["Official Download Page", "Retry Update", "Quit"],
      cancelId: 2,
    });
    // Choosing the retry clears the marker, so the next start won't ask about this attempt again.
    expect(existsSync(paths.pendingUpdatePath)).toBe(false);
  });

  test("a page that can't be opened leaves the other ways; quitting asks again next time", async () => {
    const { app, paths } = await missUpdate();
    // Makes opening the download page fail, which brings up the dialog a second time without that
    // button.
    await app.shell.test.set({ openError: "No browser" });
    await app.shell.test.answer("message", 0);
    // With the page gone, the retry has moved to 0 and quitting to 1, the index that meant the
    // retry in the first dialog.
    await app.shell.test.answer("message", 1);
    // Quitting ends in the exit that never settles, so awaiting this call would hang the test.
    void app.updates.verifyPendingUpdate();
    await eventually(() => app.exitInOrder.mock.calls.length).toBe(1);
    expect((await app.shell.test.recorded()).at(-1)?.data.buttons).toEqual(["Retry Update", "Quit"]);
    expect(existsSync(paths.pendingUpdatePath)).toBe(true);
  });
});
