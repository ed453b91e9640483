/*
 * Answers the pages' window controls, stores the close behavior, and tells a page when its
 * window's state changes. Requests look the main window up at each call, while the change events
 * are bound to one window, so `tellPageOfWindowState` has to be called for every new one. Both
 * take visibility from `isOnScreen` and so can't disagree.
 */
import type { Database } from "@korvane/db";
import { checked } from "@korvane/protocol";
import type { AppWindow } from "@korvane/shell";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import { CloseBehavior } from "#shared/localData/closeBehavior.ts";
import { readCloseBehavior, writeCloseBehavior } from "../../storage/closeBehavior.ts";
import type { IpcRegistry } from "../IpcRegistry.ts";
import { sendToWindow } from "../pageEvents.ts";

export function registerCloseBehaviorIpc(registry: IpcRegistry, database: Database): void {
  registry
    .handle(IpcChannels.WINDOW_CLOSE_BEHAVIOR_GET, () => readCloseBehavior(database))
    .handle(IpcChannels.WINDOW_CLOSE_BEHAVIOR_SET, (_sender, given) => {
      // Throws on a value that isn't a `CloseBehavior`, before the write, so the stored choice
      // survives a bad request.
      const behavior = checked(CloseBehavior, given);
      writeCloseBehavior(database, behavior);
      return behavior;
    });
}

/** These are about the main window, whichever page asks. */
export function registerWindowIpc(registry: IpcRegistry, getMain: () => AppWindow | null): void {
  // With no main window the two questions answer false and the commands do nothing.
  registry
    .handle(IpcChannels.WINDOW_GET_FULLSCREEN, () => getMain()?.isFullScreen() ?? false)
    .handle(IpcChannels.WINDOW_GET_VISIBILITY, () => isOnScreen(getMain()))
    .on(IpcChannels.WINDOW_MINIMIZE, () => getMain()?.minimize())
    .on(IpcChannels.WINDOW_CLOSE, () => getMain()?.close())
    .on(IpcChannels.WINDOW_MAXIMIZE, () => {
      // Read once, so that the test and the action concern the same window. For null the test is
      // undefined, and the `else` branch does nothing either.
      const window = getMain();
      if (window?.isMaximized()) window.unmaximize();
      else window?.maximize();
    })
    .on(IpcChannels.WINDOW_TOGGLE_FULLSCREEN, () => {
      const window = getMain();
      window?.setFullScreen(!window.isFullScreen());
    });
}

export function tellPageOfWindowState(window: AppWindow): void {
  window.on("enter-full-screen", () => sendToWindow(window, IpcChannels.WINDOW_FULLSCREEN_CHANGED, true));
  window.on("leave-full-screen", () => sendToWindow(window, IpcChannels.WINDOW_FULLSCREEN_CHANGED, false));
  for (const event of ["show", "hide", "minimize", "restore"] as const) {
    // The state is worked out afresh and not taken from the event's name: a "show" of a window
    // that is still minimized sends false.
    window.on(event, () => sendToWindow(window, IpcChannels.WINDOW_VISIBILITY_CHANGED, isOnScreen(window)));
  }
}

function isOnScreen(window: AppWindow | null): boolean {
  // Both tests are needed, since a minimized window may still count as visible.
  return window?.isVisible() === true && !window.isMinimized();
}
