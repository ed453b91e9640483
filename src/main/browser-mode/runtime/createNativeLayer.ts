import { KernelManager, type KernelManagerOptions } from "./kernel/KernelManager.ts";
import { ContextRuntimeManager, type ContextRuntimeManagerOptions } from "./launcher/ContextRuntimeManager.ts";

export type NativeLayerOptions = KernelManagerOptions & Omit<ContextRuntimeManagerOptions, "kernelManager">;

/** What installs the kernel and owns its processes. */
export interface NativeLayer {
  kernelManager: Pick<KernelManager, "setEventCallback" | "prepareOnAppStart" | "ensureReady">;
  launcher: Pick<ContextRuntimeManager, keyof ContextRuntimeManager>;
}

export async function createNativeLayer(options: NativeLayerOptions): Promise<NativeLayer> {
  const kernelManager = new KernelManager(options);
  await kernelManager.setupEnv();
  return { kernelManager, launcher: new ContextRuntimeManager({ ...options, kernelManager }) };
}
