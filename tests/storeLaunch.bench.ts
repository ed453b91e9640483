import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { startLocalServices } from "@korvane/local-services";
import { launchApp, type TestPage } from "@korvane/shell/testing";
import { KernelFolder } from "../src/main/browser-mode/runtime/kernel/KernelFolder.ts";
import { KERNEL_BINARY_PATH_VARIABLE } from "../src/main/browser-mode/runtime/kernel/kernelEnvironment.ts";
import { launchBare, PAINTED_AT } from "../src/main/browser-mode/runtime/launcher/paintedSecurityCheck.fixture.ts";
import { closeStore, openStore, runStoreTool } from "./storesInWindow.ts";

const ROUNDS = 5;

export default async function measure() {
  const services = await startLocalServices();
  const app = await launchApp(join(import.meta.dirname, "../dist/main/main.js"), { env: services.env });
  try {
    const page = app.test.page();
    await page.call("authAPI.openLoginBrowser", { attemptId: "bench", url: `${services.consoleUrl}/auth/login` });
    await page.pointOf('[aria-label="Workspace"]');
    // The first launch installs the kernel.
    await launchStore(page);
    const { directory } = await page.call("browserModeAPI.getKernelInfo");
    const kernel = new KernelFolder(directory, { platform: process.platform, arch: process.arch, now: Date.now });
    const { home } = app;
    const env = {
      PATH: process.env.PATH,
      HOME: home,
      TMPDIR: home,
      [KERNEL_BINARY_PATH_VARIABLE]: kernel.installedKernel()?.binaryPath,
    };
    const [ours, bare]: [number[], number[]] = [[], []];
    for (let round = 0; round < ROUNDS; round++) {
      ours.push(await launchStore(page));
      bare.push(await launchBare(join(home, "bare"), String(services.env.KORVANE_SHELL_WEB_ORIGIN), env));
    }
    const yardstick = { what: "the same Chromium started with that page", value: Math.min(...bare) };
    const what = "a store, from the click to the painted security check";
    return [{ what, value: Math.min(...ours), unit: "ms", yardstick, goal: 2.5 }];
  } finally {
    await app.stop();
    await services.close();
  }
}

async function launchStore(page: TestPage): Promise<number> {
  const clickedAt = Date.now();
  await openStore(page, "s1");
  for (let look = 0; look < 100; look++) {
    await delay(300);
    const paintedAt = await runStoreTool(page, "s1", "browser_evaluate", { expression: PAINTED_AT }).catch(() => false);
    if (typeof paintedAt !== "number") continue;
    await closeStore(page, "s1");
    return paintedAt - clickedAt;
  }
  throw new Error("The security check wasn't painted");
}
