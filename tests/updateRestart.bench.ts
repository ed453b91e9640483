/*
 * Compares the time of a restart into an update with that of an ordinary restart. Each round
 * releases a higher version, installs the same starting release into a fresh home and takes both
 * times there, the ordinary restart first. The medians of the rounds become the result and its
 * yardstick.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startLocalServices } from "@korvane/local-services";
import { type LaunchedApp, launchApp } from "@korvane/shell/testing";
import { median } from "../packages/shell/src/chromium/checks/shell.bench.ts";
import { waitUntil } from "../packages/shell/src/testing/real/waitUntil.ts";
import { buildReleases } from "./buildReleases.ts";
import { firstContent } from "./firstScreen.bench.ts";

const ROUNDS = 3;

/** Both restarts begin on the sign-in screen and end when the next process has painted it. */
export default async function measure() {
  const releases = buildReleases();
  const services = await startLocalServices();
  const updates: number[] = [];
  const plain: number[] = [];
  try {
    for (let round = 0; round < ROUNDS; round++) {
      // The services outlive the rounds, so each version must be higher than the one before:
      // 9.0.0, 9.0.1, 9.0.2.
      const version = `9.0.${round}`;
      services.release({ version, file: releases.pack(releases.steered, version) });
      const home = mkdtempSync(join(tmpdir(), "update-restart-"));
      const launcher = releases.install(releases.steered, join(home, "korvane"));
      const launch = () => launchApp("", { home, env: services.env, wrap: () => [launcher] });
      let app = await launch();
      try {
        await app.test.page().waitFor("body h1");
        // Taken before the quit, so that shutting down counts, as it does for the update.
        const quitAt = Date.now();
        await app.quit();
        await app.stop();
        app = await launch();
        plain.push((await painted(app)) - quitAt);
        updates.push(await timeUpdate(app));
      } finally {
        // The variable holds the latest launch, and its process must end before its home is
        // removed.
        await app.stop();
        rmSync(home, { recursive: true, force: true, maxRetries: 5 });
      }
    }
  } finally {
    await services.close();
    releases.remove();
  }
  return [
    {
      what: 'update: from "Restart now" to the painted new version',
      value: median(updates),
      unit: "ms",
      yardstick: { what: "an ordinary restart", value: median(plain) },
      goal: 1.5,
    },
  ];
}

/**
 * Offer and download are waited for outside the measured time; the clock starts just before the
 * install.
 */
async function timeUpdate(app: LaunchedApp): Promise<number> {
  const page = app.test.page();
  const snapshot = () => page.call("updateAPI.getSnapshot");
  await waitUntil("the offer", async () => (await snapshot()).phase === "available");
  const { updateSessionId } = await snapshot();
  await page.call("updateAPI.download", updateSessionId);
  await waitUntil("the download", async () => (await snapshot()).phase === "downloaded");
  const before = await app.mainPid();
  const clickedAt = Date.now();
  await page.call("updateAPI.install", updateSessionId);
  // A new process id shows that the old process was replaced. Until then, the page asked for its
  // paint time could still be the old one.
  await waitUntil("the new version", async () => (await app.mainPid()) !== before);
  return (await painted(app)) - clickedAt;
}

/**
 * Gives a moment on the same clock as Date.now(), as the callers subtract one from the other.
 */
const painted = async (app: LaunchedApp): Promise<number> => await app.test.page().evaluate(firstContent);
