/** There is no browser to start, and another try would find none either. */
export class KernelNotInstalledError extends Error {
  override readonly name = "KernelNotInstalledError";
  readonly code = "KERNEL_NOT_INSTALLED";

  constructor() {
    super("KERNEL_NOT_INSTALLED");
  }
}
