import { killAll, processFamily } from "@korvane/shell/testing";
import { onTestFinished } from "vitest";
import { createTestKernelManager } from "../kernel/kernelManager.fixture.ts";
import { BrowserLauncher, type BrowserLauncherOptions } from "./BrowserLauncher.ts";
import { playNeighbours } from "./playedNeighbours.fixture.ts";

/** For launchers whose kernel is the machine's Chromium, installed from local services. */
export async function prepareTestLauncher() {
  const made = await createTestKernelManager();
  const { kernelManager, options, home, services, logged } = made;
  const processes = () => processFamily(home);
  onTestFinished(() => killAll(processes));
  const neighbours = await playNeighbours();
  onTestFinished(neighbours.close);
  await kernelManager.setupEnv();
  const shellWeb = { url: String(services.env.KORVANE_SHELL_WEB_ORIGIN), configured: true };
  const surroundings = { ...options, ...neighbours.launcherOptions, kernelManager, shellWeb, appDir: home };
  return {
    ...made,
    ...neighbours,
    shellWeb,
    processes,
    entries: (part: string) => logged.filter(({ message }) => message.includes(part)),
    createLauncher: (changes?: Partial<BrowserLauncherOptions>) => new BrowserLauncher({ ...surroundings, ...changes }),
  };
}
