import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { startLocalServices } from "@korvane/local-services";
import { createNativeLayer } from "../createNativeLayer.ts";
import { NativeCdpBrowser } from "../devtools/NativeCdpBrowser.ts";
import { KERNEL_BINARY_PATH_VARIABLE, type KernelEnvironment } from "../kernel/kernelEnvironment.ts";
import { forgetCdpEndpoint, waitForNativeCdpEndpoint } from "./cdpEndpoint.ts";
import { playNeighbours } from "./playedNeighbours.fixture.ts";
import { KernelProcess } from "./processes/KernelProcess.ts";

const ROUNDS = 5;
/** By the page's own clock, so that the time we take to ask doesn't count. */
const PAINTED_AT = `location.pathname === "/security-check" &&
  performance.timeOrigin + performance.getEntriesByName("first-contentful-paint")[0].startTime`;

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
    await launcher.launchStore(neighbours.storeLaunch("s1", { initialCookies: [] }), () => {});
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

async function launchBare(profileDir: string, shellWebOrigin: string, env: KernelEnvironment): Promise<number> {
  await forgetCdpEndpoint(profileDir);
  const flags = [`--user-data-dir=${profileDir}`, "--remote-debugging-port=0", "--no-first-run"];
  const command = { binaryPath: String(env[KERNEL_BINARY_PATH_VARIABLE]), env, log() {} };
  const spawnedAt = Date.now();
  const kernel = KernelProcess.spawn({ ...command, args: [...flags, `${shellWebOrigin}/security-check`] });
  if (!kernel) throw new Error("The kernel didn't start");
  try {
    const endpoint = await waitForNativeCdpEndpoint(profileDir, kernel.gone);
    const browser = await NativeCdpBrowser.connect(endpoint, { shellWebOrigin, logBrowserMode() {} });
    const paintedAt = await whenPainted(browser);
    await browser.requestClose(5000);
    return paintedAt - spawnedAt;
  } finally {
    if (!(await kernel.waitForExit(5000))) process.kill(-kernel.pid, "SIGKILL");
  }
}

async function whenPainted(browser: NativeCdpBrowser | null): Promise<number> {
  for (let look = 0; browser && look < 100; look++) {
    await delay(300);
    const [page] = await browser.listPages().catch(() => []);
    const paintedAt = page && (await browser.evaluate(page.pageId, PAINTED_AT).catch(() => false));
    if (typeof paintedAt === "number") return paintedAt;
  }
  throw new Error("The security check wasn't painted");
}
