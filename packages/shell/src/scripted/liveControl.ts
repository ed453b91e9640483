/*
 * Lets a test do to the running main process what the system or a user would: emit events, click
 * the tray, answer for a notification or end a helper. The calls act on the live objects in
 * `ControlledParts`. Where a needed object is absent, `existing` throws, and as the methods are
 * async, the test sees a rejection.
 */
import type { Control } from "../api/control.ts";
import type { UpdaterEvents } from "../api/platformOnly.ts";
import type { AppEmitter } from "../app/BaseApp.ts";
import { type Emitter, isAllowed } from "../Emitter.ts";
import type { ChannelTable } from "../messaging/ChannelTable.ts";
import type { HelperTable } from "../processes/HelperTable.ts";
import type { ScriptedDesktop } from "./ScriptedDesktop.ts";

/** The members of `Control` that act inside the running main process. */
export type LiveControl = Pick<Control, "emit" | "tray" | "clickTray" | "notification" | "exitHelper" | "loseNext">;

export interface ControlledParts {
  app: AppEmitter;
  desktop: ScriptedDesktop;
  channels: ChannelTable;
  processes: HelperTable;
  windows: { all(): { emit(event: "session-end"): void }[] };
  updater?: Emitter<UpdaterEvents>;
}

export function liveControl(parts: ControlledParts): LiveControl {
  const { desktop, channels, processes } = parts;
  return {
    emit: async (event, ...args) => emit(parts, event, args),
    // Looking isn't passive: an icon without a menu of its own emits "right-click", so the
    // application's handler runs.
    tray: async () => desktop.tray()?.look() ?? null,
    async clickTray(label) {
      const tray = existing(desktop.tray(), "tray icon");
      if (label === undefined) tray.emit("click");
      else tray.choose(label);
    },
    async notification(index, event) {
      const notification = existing(desktop.shownNotifications[index], `notification ${index}`);
      if (event === "failed") notification.emit(event, "The test made this notification fail.");
      else notification.emit(event);
    },
    async exitHelper(serviceName, code) {
      const helper = existing(processes.find(serviceName), `running helper "${serviceName}"`);
      // Listens before ending the helper, so the exit can't be missed. When this resolves,
      // `HelperTable` has already dropped the helper, because its callback runs before "exit".
      const exited = new Promise((resolve) => helper.on("exit", resolve));
      helper.exitWith(code);
      await exited;
    },
    loseNext: async (channel) => channels.loseNext(channel),
  };
}

function emit(parts: ControlledParts, event: Parameters<Control["emit"]>[0], args: unknown[]): void {
  switch (event) {
    case "second-instance":
      // Flattened, so `["a", "b"]` as one argument and "a", "b" as two both arrive as `["a",
      // "b"]`.
      parts.app.emit(event, args.flat().map(String));
      break;
    case "open-url":
      // The address is taken from the last argument; `isAllowed` supplies the event that a
      // listener can prevent.
      isAllowed((preventable) => parts.app.emit(event, preventable, String(args.at(-1))));
      break;
    case "activate":
      parts.app.emit(event);
      break;
    case "suspend":
    case "resume":
      parts.desktop.power.emit(event);
      break;
    case "session-end":
      for (const window of parts.windows.all()) window.emit(event);
      break;
    default:
      // The remaining events belong to the updater, which is optional, so without one they are
      // refused with an error.
      existing(parts.updater, "system updater on this platform").emit(event);
  }
}

function existing<T>(value: T | undefined, what: string): T {
  if (value === undefined) throw new Error(`There is no ${what}.`);
  return value;
}
