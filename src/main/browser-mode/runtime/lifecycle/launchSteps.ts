import { type BrowserLaunchErrorCode, BrowserModeError } from "#shared/browser-mode/BrowserModeError.ts";
import { errorMessage } from "#shared/errorMessage.ts";
import type { NativeLayer } from "../createNativeLayer.ts";
import type { LazyLayer } from "../LazyLayer.ts";

/** For the `catch` of a launch's step. */
export function failAs(code: BrowserLaunchErrorCode, step: string) {
  return (cause: unknown): never => {
    throw new BrowserModeError(code, `${step} failed: ${errorMessage(cause)}`, { cause });
  };
}

/** May download and unpack the kernel. */
export async function ensureKernel(native: LazyLayer<NativeLayer>): Promise<NativeLayer> {
  try {
    const layer = await native.load();
    await layer.kernelManager.ensureReady();
    return layer;
  } catch (error) {
    return failAs("KERNEL_NOT_READY", "kernelManager.ensureReady")(error);
  }
}
