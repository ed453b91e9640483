import type { AppWindow } from "../api/windows.ts";

export interface ClosableWindow extends AppWindow {
  /** Does what `close` does, and tells whether the listeners allowed it. */
  tryClose(): boolean;
}

/** A hung page never finishes closing, and must not keep the application from ending. */
const CLOSE_DEADLINE_MS = 3_000;

/** Closes one window after the other. Gives false at the first veto, and leaves the rest open. */
export async function closeWindows(windows: ClosableWindow[]): Promise<boolean> {
  const closing: Promise<void>[] = [];
  for (const window of windows) {
    if (window.isDestroyed()) continue;
    if (!window.tryClose()) return false;
    closing.push(untilClosed(window));
  }
  await Promise.all(closing);
  return true;
}

async function untilClosed(window: AppWindow): Promise<void> {
  if (window.isDestroyed()) return;
  await new Promise<void>((resolve) => {
    const deadline = setTimeout(() => {
      window.destroy();
      resolve();
    }, CLOSE_DEADLINE_MS);
    window.on("closed", () => {
      clearTimeout(deadline);
      resolve();
    });
  });
}
