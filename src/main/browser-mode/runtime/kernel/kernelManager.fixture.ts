import { join } from "node:path";
import { startLocalServices } from "@korvane/local-services";
import { onTestFinished } from "vitest";
import type { KernelEvent } from "#shared/browser-mode/BrowserModeEvent.ts";
import { temporaryFolder } from "../../../app/temporaryFolder.fixture.ts";
import { KernelManager, type KernelManagerOptions } from "./KernelManager.ts";

/** A development build's installer in a fresh home, with local services as its kernel store. */
export async function createTestKernelManager(changes: Partial<KernelManagerOptions> = {}) {
  const home = temporaryFolder();
  const services = await startLocalServices();
  onTestFinished(() => services.close());
  const logged: { level: string; message: string; details: unknown }[] = [];
  const options: KernelManagerOptions = {
    userDataDir: join(home, "Korvane (测试) 1+1"),
    resourcesPath: join(home, "resources"),
    isPackaged: false,
    kernelStore: { url: `${services.url}/browser-kernel`, configured: true },
    platform: process.platform,
    arch: process.arch,
    env: { PATH: process.env.PATH, HOME: home, TMPDIR: home },
    fetch,
    now: Date.now,
    logBrowserMode: (level, message, details) => void logged.push({ level, message, details }),
    ...changes,
  };
  const kernelManager = new KernelManager(options);
  const events: KernelEvent[] = [];
  kernelManager.setEventCallback((event) => events.push(event));
  return { kernelManager, options, home, services, events, logged };
}
