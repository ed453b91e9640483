/*
 * Plays whole updates as on Windows and macOS through the test release, the fake shell and small
 * scripts in place of the installer and the helper. The Windows tests hand over to the installer
 * and then launch again to see how the result is judged. The macOS tests cover the wait for the
 * system. The last test checks the exported support file.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { eventually, installRelease, writeProgram } from "./updater.fixture.ts";

/** Notes what it was started with, and says what the real helper says: ready, two stages and, if told, its outcome. */
const HELPER = `
  const { writeFileSync } = require("node:fs");
  const { join, dirname } = require("node:path");
  const given = (name) => process.argv[process.argv.indexOf("--" + name) + 1];
  const write = (name, value) => writeFileSync(join(dirname(given("progress")), "update-helper-" + name + "-current.json"), JSON.stringify(value));
  const ids = { expectedVersion: given("version"), nonce: given("nonce"), diagnosticId: given("diagnostic-id") };
  const stages = [["closing_app", "00"], ["installing", "07"]].map(([stage, s]) => ({ stage, at: "2026-01-02T03:04:" + s + "Z" }));
  write("stages", { ...ids, stages });
  write("outcome", { ...ids, outcome: "launch-unconfirmed", stage: "installing", waitedMinutes: 10 });
  write("ready", { nonce: ids.nonce });
`;

describe("on Windows", { skip: process.arch !== "x64" }, () => {
  // Brings the application to the point where the update is downloaded but not yet installed. The
  // installer is a script whose only effect is a file named "installed", by which the tests see
  // that it ran.
  async function download({ mandatory = false, hasHelper = true } = {}) {
    const release = await installRelease();
    const { home, services, paths } = release;
    mkdirSync(join(home, "resources"));
    if (hasHelper) writeProgram(join(home, "resources/KorvaneUpdateHelper.exe"), HELPER);
    const installer = join(home, "setup.exe");
    writeProgram(installer, `require("node:fs").writeFileSync(${JSON.stringify(join(home, "installed"))}, "")`);
    services.release({ version: "2.0.0", file: installer, mandatory });
    const app = await release.launch({ platform: "win32" });
    const { triggerImmediateCheck } = app.start();
    triggerImmediateCheck?.();
    // A mandatory update downloads without being asked; any other waits for the user's request.
    if (!mandatory) await app.until("available").then((offer) => app.request("download", offer));
    await app.until("downloaded");
    return { ...release, app, receipt: join(paths.userDataDir, "update-helper-receipt-current.json") };
  }

  async function handOver(options: Parameters<typeof download>[0] = {}) {
    const release = await download(options);
    await release.app.request("install", {});
    await eventually(() => release.app.shell.exitCode()).toBe(0);
    // The installer is detached from the application, so the exit status says nothing about
    // whether it has run. Its file is awaited separately.
    await eventually(() => existsSync(join(release.home, "installed"))).toBe(true);
    return release;
  }

  test("the installer takes over while the helper watches; the new version tells the helper that it runs", async () => {
    const { app, launch, receipt } = await handOver();
    expect(app.journal().filter(({ code }) => code === "UPDATE_HELPER_UNAVAILABLE")).toEqual([]);
    // Launched as the expected version, so the check counts the update as applied and writes the
    // receipt.
    const next = await launch({ platform: "win32", version: "2.0.0" });
    await next.updates.verifyPendingUpdate();
    expect(JSON.parse(readFileSync(receipt, "utf8"))).toMatchObject({
      expectedVersion: "2.0.0",
      actualVersion: "2.0.0",
    });
    const stages = next.journal().filter(({ code }) => code === "UPDATE_INSTALLER_STAGE");
    // The helper script dates its two stages at seconds 00 and 07, hence 7000 ms for the second.
    expect(stages).toMatchObject([{ stage: "closing_app" }, { stage: "installing", durationMs: 7000 }]);
  });

  test("a mandatory one that hangs is asked about with the helper's last word", async () => {
    const { launch } = await handOver({ mandatory: true });
    // No version is given, so the old one starts again while the marker still expects 2.0.0.
    const next = await launch({ platform: "win32" });
    // The answer is set before the question comes up. Index 2 is "Retry Update" in the buttons
    // below, which is why an immediate check is asked for.
    await next.shell.test.answer("message", 2);
    expect(await next.updates.verifyPendingUpdate()).toEqual({ pendingImmediateUpdateCheck: true });
    const { data: box } = (await next.shell.test.recorded()).at(-1) ?? {};
    // Step and minutes come from the outcome file: "installing" and 10.
    expect(box.detail).toMatch(
      /Last step: Installing update files; waited about 10 minute\(s\)\. Support reference: \S+$/,
    );
    expect(box.buttons).toEqual(["Download Installer", "Official Download Page", "Retry Update", "Quit"]);
  });

  test("without a helper the user is at least told that it takes a while, and the installation goes on", async () => {
    // With no helper in the resources, copying it into place fails and `launch` rejects, yet
    // `handOver` still sees the installer run.
    const { app } = await handOver({ mandatory: true, hasHelper: false });
    expect(app.journal()).toContainEqual(expect.objectContaining({ code: "UPDATE_HELPER_UNAVAILABLE" }));
    expect(await app.shell.test.recorded()).toMatchObject([{ kind: "notification", data: { silent: true } }]);
  });

  test("an installer that has vanished since the download is told, and the application stays", async () => {
    const { app, home } = await download();
    // The downloaded installer lies in the cache. Without it the spawn gets no process id, and the
    // error is thrown before the application is told to quit.
    rmSync(join(home, "cache"), { recursive: true });
    await app.request("install", {});
    expect(await app.until("error")).toMatchObject({ code: "install", stage: "install" });
    expect(app.shell.exitCode()).toBeNull();
  });
});

describe("on macOS", () => {
  // Stops right after the request to install, with the system's answer still open.
  async function askToInstall() {
    const release = await installRelease();
    release.publish("2.0.0");
    const app = await release.launch({ platform: "darwin" });
    app.start();
    await app.getUpdate();
    await app.until("downloaded");
    // The client's own call returns a moment later.
    await new Promise(setImmediate);
    // Faked only now, since the download before it needs real timers. `setImmediate` stays real
    // throughout.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    onTestFinished(() => void vi.useRealTimers());
    await app.request("install", {});
    return app;
  }

  test("the system prepares the update first, and installs it when the application quits", async () => {
    const app = await askToInstall();
    expect(await app.request("check")).toEqual({ status: "busy" });
    // Until the system reports that the update is ready, the application must not count as
    // quitting.
    expect(app.updates.isUpdateQuitStarted()).toBe(false);
    // Plays the system's answer, which sets off the quit.
    await app.shell.test.emit("update-downloaded");
    await eventually(() => app.shell.exitCode()).toBe(0);
    const calls = (await app.shell.test.recorded()).map(({ data }) => data.call);
    expect(calls).toEqual(["checkForUpdates", "quitAndInstall"]);
  });

  test("a system that doesn't answer leaves only a restart", async () => {
    const app = await askToInstall();
    // The system's event is never sent here, so the 30 seconds run out on the fake clock without a
    // real wait.
    vi.advanceTimersByTime(30_000);
    expect(await app.until("error")).toMatchObject({
      code: "unconfirmed",
      reason: "restart-required",
      stage: "install",
    });
  });
});

test("the support file holds the attempt's events, and no secret", async () => {
  const { home, paths, publish, launch } = await installRelease();
  publish("2.0.0");
  const app = await launch();
  app.start();
  await app.getUpdate();
  await app.until("downloaded");
  // There is no attempt id in this marker, so the export has to take the diagnostic id from the
  // latest journal entry, as the last expectation on the events shows.
  const marker = {
    expectedVersion: "2.0.0",
    mandatory: false,
    attempt: 1,
    channel: "prod",
    firstAttemptAt: "",
    helperNonce: "secret",
  };
  // Written by hand, because this launch has no Windows helper that would bring a nonce into the
  // marker.
  writeFileSync(paths.pendingUpdatePath, JSON.stringify(marker));
  const filePath = join(home, "support.json");
  await app.shell.test.answer("save", filePath);
  expect(await app.request("export-diagnostics")).toEqual({ status: "saved", filePath });
  const text = readFileSync(filePath, "utf8");
  expect(text).not.toContain("secret");
  const { diagnosticId, manifest, updateEvents } = JSON.parse(text);
  expect(manifest).toMatchObject({ version: "2.0.0", artifact: { size: expect.any(Number) } });
  expect(updateEvents.at(-1)).toMatchObject({ attemptId: diagnosticId, code: "UPDATE_DOWNLOAD_COMPLETED" });
  // Null plays a dismissed save dialog.
  await app.shell.test.answer("save", null);
  expect(await app.request("export-diagnostics")).toEqual({ status: "canceled" });
});
