/** A failure on the way to a host. Its code, or that of its cause, is what the traffic log shows. */
export class ProxyError extends Error {
  constructor(
    message: string,
    readonly code: string,
    readonly statusCode?: number,
  ) {
    super(message);
  }
}

/** The reason of every abort here. One for all: most tunnels have long been open, and nobody looks at it. */
export const RUNTIME_CLOSED = new ProxyError("Proxy runtime stopped", "RUNTIME_CLOSED");
