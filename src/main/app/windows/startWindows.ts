/*
 * Creates the window manager and the tray manager and ties them together: the first reaches the
 * tray through callbacks, the second is given the window manager. The IPC handlers are registered
 * before the first window is requested, so its page finds them in place.
 */
import type { AppWindow } from "@korvane/shell";
import type { IpcRegistry } from "../IpcRegistry.ts";
import { askAfterRepeatedCrashes } from "./askAfterRepeatedCrashes.ts";
import { askCloseQuestion, type CloseDialogParts, explainTrayUnavailable } from "./closeDialogs.ts";
import { TrayManager } from "./TrayManager.ts";
import { WindowManager } from "./WindowManager.ts";
import { registerCloseBehaviorIpc, registerWindowIpc, tellPageOfWindowState } from "./windowIpc.ts";

export interface WindowParts extends CloseDialogParts {
  /** The path of the pages' bridge script. */
  bridge: string;
  onCreated(mainWindow: AppWindow): void;
}

/** Opens the main window and the tray, and gives the pages their window controls. Waits for neither. */
export function startWindows(registry: IpcRegistry, parts: WindowParts) {
  const { shell, database, log } = parts;
  const windowManager: WindowManager = new WindowManager(shell, parts.bridge, {
    // `trayManager` is declared further down, so this must not run while the `WindowManager` is
    // being constructed. Waiting for `create()` keeps a slow tray from being taken for a missing
    // one.
    canHideToTray: () => trayManager.create().then(() => trayManager.isAvailable()),
    onTrayUnavailable: () => explainTrayUnavailable(parts),
    onWindowsClose: (isStillWanted) => askCloseQuestion(parts, isStillWanted),
    onKeepsCrashing: () => askAfterRepeatedCrashes(shell.dialogs, parts.getLanguage(), log),
    // Runs for a replacement window too, whose page would otherwise hear nothing of its state.
    onCreated(window) {
      tellPageOfWindowState(window);
      parts.onCreated(window);
    },
  });
  const trayManager = new TrayManager(shell, windowManager, log);
  registerCloseBehaviorIpc(registry, database);
  // A getter and not the window itself, since a lost main window is replaced by another object.
  registerWindowIpc(registry, () => windowManager.getMain());

  windowManager.ensureMain();
  void trayManager.create();
  return { windowManager, trayManager };
}
