import { cancellationError, ManagedPluginError } from "./ManagedPluginError.ts";

export interface TimeLimit {
  /** Its reason is a `ManagedPluginError`. */
  signal: AbortSignal;
  /** From now on neither the time nor the caller aborts the signal. */
  lift(): void;
}

/** A signal that aborts when the time is over, or when the caller's does. */
export function startTimeLimit(timeoutMs: number, timeoutMessage: string, caller?: AbortSignal): TimeLimit {
  const controller = new AbortController();
  const timeOut = () => controller.abort(new ManagedPluginError("BROWSER_PLUGIN_PREPARE_TIMEOUT", timeoutMessage));
  const cancel = () => caller?.aborted && controller.abort(cancellationError(caller));
  const timer = setTimeout(timeOut, timeoutMs);
  cancel();
  caller?.addEventListener("abort", cancel);
  return {
    signal: controller.signal,
    lift() {
      clearTimeout(timer);
      caller?.removeEventListener("abort", cancel);
    },
  };
}
