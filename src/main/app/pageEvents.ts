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
