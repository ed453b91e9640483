import { KernelManager, type KernelManagerOptions } from "./kernel/KernelManager.ts";
import { BrowserLauncher, type BrowserLauncherOptions } from "./launcher/BrowserLauncher.ts";

export type NativeLayerOptions = KernelManagerOptions & Omit<BrowserLauncherOptions, "kernelManager">;

/** What installs the kernel and owns its processes. */
export interface NativeLayer {
  kernelManager: Pick<
    KernelManager,
    "setEventCallback" | "prepareOnAppStart" | "ensureReady" | "getInfo" | "clearKernel"
  >;
  launcher: Pick<BrowserLauncher, keyof BrowserLauncher>;
}

export async function createNativeLayer(options: NativeLayerOptions): Promise<NativeLayer> {
  const kernelManager = new KernelManager(options);
  await kernelManager.setupEnv();
  const createCrashGuard = options.platform === "win32" ? await loadCrashGuard() : undefined;
  return { kernelManager, launcher: new BrowserLauncher({ ...options, kernelManager, createCrashGuard }) };
}

/** When Windows' functions can't be loaded, each launch logs why and goes on without a guard. */
async function loadCrashGuard() {
  try {
    const { createWin32KillOnCloseJob, loadJobBindings } = await import("./win32/win32-process-job.ts");
    const bindings = await loadJobBindings();
    return () => createWin32KillOnCloseJob(bindings);
  } catch (error) {
    return () => {
      throw error;
    };
  }
}
