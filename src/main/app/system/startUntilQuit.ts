import type { App } from "@korvane/shell";
import type { Logger } from "#shared/logging/Logger.ts";

interface GatedService<Parts, Service> {
  gate: Promise<Parts>;
  start(parts: Parts): Service;
  /** The log lines for the two ways of failing. */
  startFailure: string;
  disposeFailure: string;
}

/** Starts a service when its gate opens, unless the application has quit by then, and disposes it at the quit. */
export function startUntilQuit<Parts, Service extends { dispose(): void }>(
  app: App,
  log: Logger,
  { gate, start, startFailure, disposeFailure }: GatedService<Parts, Service>,
): Promise<Service> {
  let hasQuit = false;
  let service: Service | undefined;
  app.on("will-quit", () => {
    hasQuit = true;
    try {
      service?.dispose();
    } catch (error) {
      log.warn(disposeFailure, error);
    }
  });

  const started = gate.then((parts) => {
    if (hasQuit) throw Object.assign(new Error("Application is quitting"), { code: "APPLICATION_QUITTING" });
    service = start(parts);
    return service;
  });
  started.catch((error) => log.warn(startFailure, error));
  return started;
}
