import type { AppWindow, Windows } from "@korvane/shell";
import type { EventChannel, PayloadOf } from "#shared/channels/channelContracts.ts";
import type { Logger } from "#shared/logging/Logger.ts";

export type BroadcastToWindows = <Name extends EventChannel>(
  channel: Name,
  payload: PayloadOf<Name>,
  options?: { quiet?: boolean },
) => void;

/** Tells one window's page. A window that is gone hears nothing. */
export function sendToWindow<Name extends EventChannel>(window: AppWindow, channel: Name, payload: PayloadOf<Name>) {
  if (!window.isDestroyed()) window.send(channel, payload);
}

/** A page that is still loading would not hear it. Dropped when the load fails or the window closes first. */
export function sendWhenLoaded<Name extends EventChannel>(
  window: AppWindow,
  channel: Name,
  payload: PayloadOf<Name>,
): void {
  if (window.isDestroyed()) return;
  if (!window.isLoadingMainFrame()) {
    sendToWindow(window, channel, payload);
    return;
  }
  const send = () => {
    stopWaiting();
    sendToWindow(window, channel, payload);
  };
  const stopWaiting = () => {
    window.off("finished-loading", send);
    window.off("failed-loading", stopWaiting);
    window.off("closed", stopWaiting);
  };
  window.on("finished-loading", send);
  window.on("failed-loading", stopWaiting);
  window.on("closed", stopWaiting);
}

export function createBroadcast(windows: Windows, log: Logger): BroadcastToWindows {
  return (channel, payload, { quiet = false } = {}) => {
    const all = windows.all();
    if (!quiet) log.debug(`[broadcast] ${channel} to ${all.length} windows`);
    for (const window of all) {
      try {
        window.send(channel, payload);
      } catch {
        // A window that is closing must not keep the event from the others.
      }
    }
  };
}
