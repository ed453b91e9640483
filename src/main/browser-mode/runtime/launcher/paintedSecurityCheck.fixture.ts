import { setTimeout as delay } from "node:timers/promises";
import { NativeCdpBrowser } from "../devtools/NativeCdpBrowser.ts";
import { KERNEL_BINARY_PATH_VARIABLE, type KernelEnvironment } from "../kernel/kernelEnvironment.ts";
import { KernelProcess } from "./processes/KernelProcess.ts";

/** By the page's own clock, so that the time we take to ask doesn't count. */
export const PAINTED_AT = `location.pathname === "/security-check" &&
  performance.timeOrigin + performance.getEntriesByName("first-contentful-paint")[0].startTime`;

/** The yardstick: how long the kernel alone takes to paint that page. */
export async function launchBare(profileDir: string, shellWebOrigin: string, env: KernelEnvironment): Promise<number> {
  const flags = [`--user-data-dir=${profileDir}`, "--remote-debugging-pipe", "--no-first-run"];
  const command = { binaryPath: String(env[KERNEL_BINARY_PATH_VARIABLE]), env, log() {} };
  const spawnedAt = Date.now();
  const kernel = KernelProcess.spawn({ ...command, args: [...flags, `${shellWebOrigin}/security-check`] });
  if (!kernel) throw new Error("The kernel didn't start");
  try {
    const browser = NativeCdpBrowser.over(kernel.devTools, { shellWebOrigin, logBrowserMode() {} });
    const paintedAt = await whenPainted(browser);
    await browser.requestClose(5000);
    return paintedAt - spawnedAt;
  } finally {
    if (!(await kernel.waitForExit(5000))) process.kill(-kernel.pid, "SIGKILL");
  }
}

export async function whenPainted(browser: NativeCdpBrowser | null): Promise<number> {
  for (let look = 0; browser && look < 100; look++) {
    await delay(300);
    const [page] = await browser.listPages().catch(() => []);
    const paintedAt = page && (await browser.evaluate(page.pageId, PAINTED_AT).catch(() => false));
    if (typeof paintedAt === "number") return paintedAt;
  }
  throw new Error("The security check wasn't painted");
}
