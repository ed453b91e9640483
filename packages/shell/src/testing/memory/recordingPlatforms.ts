/*
 * Replaces the calls that exist on one platform only with versions that write to the shared
 * script, so a test can read afterwards what the application asked for. The updater alone does
 * more than record, as its install step also emits an event and quits the app.
 */
import type { App } from "../../api/app.ts";
import type { MacOnly, UpdaterEvents, WindowsOnly } from "../../api/platformOnly.ts";
import { Emitter } from "../../Emitter.ts";
import type { DesktopScript } from "../../scripted/DesktopScript.ts";

export function recordingWindowsOnly(script: DesktopScript): WindowsOnly {
  const record = badgeRecorder(script);
  return {
    setUserModelId: (id) => record("setUserModelId", { id }),
    // Records the window's id in place of the window object.
    setOverlayIcon: (window, image, description) =>
      record("setOverlayIcon", { windowId: window.id, image, description }),
  };
}

export function recordingMacOnly(script: DesktopScript, app: App): MacOnly & { updater: RecordingUpdater } {
  const record = badgeRecorder(script);
  return {
    showDock: () => record("showDock"),
    hideDock: () => record("hideDock"),
    setDockIcon: (image) => record("setDockIcon", { image }),
    setBadge: (count) => record("setBadge", { count }),
    setTrayTitle: (_tray, text) => record("setTrayTitle", { text }),
    showWindowButtons: (window, on) => record("showWindowButtons", { windowId: window.id, on }),
    updater: new RecordingUpdater(script, app),
  };
}

function badgeRecorder(script: DesktopScript): (call: string, details?: object) => void {
  // `setBadge(3)` is recorded as `{ kind: "badge", data: { call: "setBadge", count: 3 } }`.
  return (call, details) => script.record({ kind: "badge", data: { call, ...details } });
}

class RecordingUpdater extends Emitter<UpdaterEvents> {
  constructor(
    private readonly script: DesktopScript,
    private readonly app: App,
  ) {
    super();
  }

  checkForUpdates(): void {
    this.script.record({ kind: "relaunch", data: { call: "checkForUpdates" } });
  }

  quitAndInstall(): void {
    this.script.record({ kind: "relaunch", data: { call: "quitAndInstall" } });
    // Emitted before `quit`, so that listeners can prepare for the update before windows are asked
    // to close.
    this.emit("before-quit-for-update");
    this.app.quit();
  }
}
