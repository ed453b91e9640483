import { KernelNotInstalledError } from "../kernel/KernelNotInstalledError.ts";
import { LaunchGivenUpError } from "./LaunchGivenUpError.ts";
import type { OnRuntimeClosed } from "./NativeRuntime.ts";
import { failureFields, type RuntimeLog } from "./RuntimeLog.ts";

/** The end of a first attempt's browser reaches `onClosed` only if no second attempt follows. */
export async function retryLaunchOnce<Result>(
  attempt: (onClosed: OnRuntimeClosed) => Promise<Result>,
  onClosed: OnRuntimeClosed,
  { log, now }: { log: RuntimeLog; now(): number },
): Promise<Result> {
  let heldNotice: Parameters<OnRuntimeClosed> | undefined;
  let onFirstClosed: OnRuntimeClosed = (...notice) => {
    heldNotice = notice;
  };
  function passNoticesOn(): void {
    onFirstClosed = onClosed;
    if (heldNotice) onClosed(...heldNotice);
  }
  function begin(number: 1 | 2) {
    const startedAt = now();
    return () => ({ attempt: number, durationMs: now() - startedAt });
  }

  let progress = begin(1);
  let result: Result;
  try {
    result = await attempt((...notice) => onFirstClosed(...notice));
    passNoticesOn();
  } catch (error) {
    const retryable = !(error instanceof LaunchGivenUpError || error instanceof KernelNotInstalledError);
    const details = { ...progress(), retryable, ...failureFields(error) };
    log(retryable ? "warn" : "log", "[browser-lifecycle] native launch attempt failed", details);
    if (!retryable) {
      passNoticesOn();
      throw error;
    }
    log("warn", "[browser-lifecycle] retrying native browser launch", { attempt: 2 });
    progress = begin(2);
    result = await attempt(onClosed).catch((secondError) => {
      log("error", "[browser-lifecycle] native launch retry failed", { ...progress(), ...failureFields(secondError) });
      throw secondError;
    });
  }
  log("log", "[browser-lifecycle] native launch attempt completed", progress());
  return result;
}
