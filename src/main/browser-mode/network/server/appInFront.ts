import { setTimeout as delay } from "node:timers/promises";
import type { AppWindow, Shell } from "@korvane/shell";
import { summarizeError } from "#shared/logging/summarizeError.ts";
import type { BrowserServerParts } from "./BrowserServerParts.ts";

/** For the window manager to follow. */
const SETTLE_MS = 60;

/** Shows something in the application while a browser's window has the focus. */
export async function withAppInFront<Result>(
  { shell, logBrowserMode }: Pick<BrowserServerParts, "shell" | "logBrowserMode">,
  show: () => Promise<Result>,
): Promise<Result> {
  // Windows lets no program take the focus from another, but lets it stay on top.
  const onTop = shell.platform === "win32" ? shell.windows.all() : [];
  try {
    shell.macOnly?.showDock();
    for (const window of onTop.filter(isOpen)) window.setAlwaysOnTop(true);
    shell.app.focus();
  } catch (error) {
    logBrowserMode("warn", "[browser-server] app focus before dialog failed", summarizeError(error));
  }
  await delay(SETTLE_MS);
  try {
    return await show();
  } finally {
    for (const window of onTop.filter(isOpen)) window.setAlwaysOnTop(false);
  }
}

/** The window that a dialog hangs on, brought into view. */
export function raiseDialogParent({ windows }: Pick<Shell, "windows">): AppWindow | null {
  const parent = [windows.focused(), ...windows.all()].find((window) => window && isOpen(window));
  if (!parent) return null;
  if (parent.isMinimized()) parent.restore();
  if (!parent.isVisible()) parent.show();
  parent.focus();
  parent.moveTop();
  return parent;
}

function isOpen(window: AppWindow): boolean {
  return !window.isDestroyed();
}
