export class BrowserToolError extends Error {
  override readonly name = "BrowserToolError";

  constructor(
    readonly code:
      | "TOOL_PARAM_INVALID"
      | "TOOL_TIMEOUT"
      | "TOOL_RUNTIME_ERROR"
      | "CDP_UNAVAILABLE"
      | "PAGE_NOT_FOUND"
      | "FILE_NEEDED",
    message: string,
  ) {
    super(message);
  }
}

export function refuse(message: string): never {
  throw new BrowserToolError("TOOL_PARAM_INVALID", message);
}

export function throwIfCancelled(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw new DOMException("Browser Mode operation cancelled", "AbortError");
}
