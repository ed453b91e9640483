import type { Shell } from "@korvane/shell";

const LONGEST_WAIT_MS = 3000;

/**
 * The moment for requests that nobody waits for. The first of all loads 100 ms of code, for which this process has time
 * while the browser loads the page, and none before.
 */
export function whenFirstWindowLoads(app: Shell["app"]): Promise<void> {
  return new Promise((resolve) => {
    app.on("window-created", (window) => window.on("navigation-started", () => resolve()));
    setTimeout(resolve, LONGEST_WAIT_MS).unref();
  });
}
