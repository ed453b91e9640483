import { errorMessage } from "#shared/errorMessage.ts";
import type { OnRuntimeClosed } from "./NativeRuntime.ts";
import { failureFields, type RuntimeLog } from "./RuntimeLog.ts";

const FINAL_FAILURE = /KERNEL_NOT_INSTALLED|no longer current|being cleared/;

/** The end of a first attempt's browser reaches `onClosed` only if no second attempt follows. */
export async function retryLaunchOnce(
  attempt: (onClosed: OnRuntimeClosed) => Promise<void>,
  onClosed: OnRuntimeClosed,
  { log, now }: { log: RuntimeLog; now(): number },
): Promise<void> {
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
  try {
    await attempt((...notice) => onFirstClosed(...notice));
    passNoticesOn();
  } catch (error) {
    const retryable = !FINAL_FAILURE.test(errorMessage(error));
    const details = { ...progress(), retryable, ...failureFields(error) };
    log(retryable ? "warn" : "log", "[browser-lifecycle] native launch attempt failed", details);
    if (!retryable) {
      passNoticesOn();
      throw error;
    }
    log("warn", "[browser-lifecycle] retrying native browser launch", { attempt: 2 });
    progress = begin(2);
    await attempt(onClosed).catch((secondError) => {
      log("error", "[browser-lifecycle] native launch retry failed", { ...progress(), ...failureFields(secondError) });
      throw secondError;
    });
  }
  log("log", "[browser-lifecycle] native launch attempt completed", progress());
}
