import type { DevToolsSession } from "./DevToolsPipe.ts";

const PATIENCE_MS = 200;

/**
 * Asks until the page has gone. Chromium accepts the command for a page whose next document is just arriving, as in a
 * reload, and then leaves its window on the screen.
 */
export function closeTarget(
  browser: DevToolsSession,
  page: DevToolsSession,
  targetId: string,
  patienceMs = PATIENCE_MS,
): void {
  if (page.isDetached) return;
  browser.post("Target.closeTarget", { targetId });
  // Each further command gives a page that hangs more time to end its work, so they become rarer.
  setTimeout(() => closeTarget(browser, page, targetId, 2 * patienceMs), patienceMs).unref();
}
