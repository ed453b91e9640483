import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startLocalServices } from "@korvane/local-services";
import { createNativeLayer } from "../createNativeLayer.ts";
import type { KernelEnvironment } from "../kernel/kernelEnvironment.ts";
import { launchBare, whenPainted } from "./paintedSecurityCheck.fixture.ts";
import { playNeighbours } from "./playedNeighbours.fixture.ts";

const ROUNDS = 5;

export default async function measure() {
  const home = mkdtempSync(join(tmpdir(), "korvane-bench-"));
  const [services, neighbours] = await Promise.all([startLocalServices(), playNeighbours()]);
  const shellWeb = { url: String(services.env.KORVANE_SHELL_WEB_ORIGIN), configured: true };
  const env: KernelEnvironment = { PATH: process.env.PATH, HOME: home, TMPDIR: home };
  let spawnedAt = 0;
  const { launcher } = await createNativeLayer({
    ...neighbours.launcherOptions,
    userDataDir: home,
    resourcesPath: home,
    appDir: home,
    isPackaged: false,
    kernelStore: { url: `${services.url}/browser-kernel`, configured: true },
    shellWeb,
    platform: process.platform,
    arch: process.arch,
    env,
    fetch,
    now: Date.now,
    logBrowserMode(_level, message) {
      if (message.includes("spawning native store browser")) spawnedAt = Date.now();
    },
  });

  async function launchStore(): Promise<number> {
    await launcher.launchStore(neighbours.storeLaunch("s1", { chooseCookies: () => [] }), () => {});
    const paintedAt = await whenPainted(await launcher.getCdpBrowser({ kind: "store", storeId: "s1" }));
    await launcher.closeStore("s1");
    return paintedAt - spawnedAt;
  }

  try {
    const yardstick = { what: "the same Chromium started with that page", value: Number.POSITIVE_INFINITY };
    let value = Number.POSITIVE_INFINITY;
    for (let round = 0; round < ROUNDS; round++) {
      value = Math.min(value, await launchStore());
      yardstick.value = Math.min(yardstick.value, await launchBare(join(home, "bare"), shellWeb.url, env));
    }
    return [{ what: "a store, from spawn to the painted security check", value, unit: "ms", yardstick, goal: 2 }];
  } finally {
    launcher.forceCloseAll();
    neighbours.close();
    await services.close();
    rmSync(home, { recursive: true, force: true, maxRetries: 5 });
  }
}
