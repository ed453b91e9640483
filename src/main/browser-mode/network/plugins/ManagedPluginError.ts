/**
 * Marks failures of plugin preparation with a fixed code that callers can branch on, and turns
 * foreign errors and aborted signals into errors of this kind.
 */
export type ManagedPluginErrorCode =
  | "BROWSER_PLUGIN_VERSION_UNAVAILABLE"
  | "BROWSER_PLUGIN_DOWNLOAD_FAILED"
  | "BROWSER_PLUGIN_PREPARE_FAILED"
  | "BROWSER_PLUGIN_PREPARE_TIMEOUT"
  | "BROWSER_PLUGIN_CANCELLED"
  | "BROWSER_PLUGIN_IDENTITY_MISMATCH";

export class ManagedPluginError extends Error {
  override readonly name = "ManagedPluginError";

  constructor(
    readonly code: ManagedPluginErrorCode,
    message: string,
    cause?: unknown,
  ) {
    super(message, { cause });
  }
}

export function asPluginError(error: unknown): ManagedPluginError {
  if (error instanceof ManagedPluginError) return error;
  return new ManagedPluginError("BROWSER_PLUGIN_PREPARE_FAILED", "Unable to prepare managed browser plugin", error);
}

export function cancellationError({ reason }: AbortSignal): ManagedPluginError {
  // A time limit aborts with its own error, so its timeout code survives; a bare abort() has a
  // DOMException as its reason and counts as a cancellation.
  if (reason instanceof ManagedPluginError) return reason;
  return new ManagedPluginError("BROWSER_PLUGIN_CANCELLED", "Managed browser plugin preparation cancelled");
}

export function throwIfCancelled(signal: AbortSignal): void {
  if (signal.aborted) throw cancellationError(signal);
}
