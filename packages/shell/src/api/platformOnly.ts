import type { Events } from "./events.ts";
import type { ShellImage } from "./images.ts";
import type { Tray } from "./trays.ts";
import type { AppWindow } from "./windows.ts";

export interface WindowsOnly {
  setUserModelId(id: string): void;
  setOverlayIcon(window: AppWindow, image: ShellImage | null, description: string): void;
}

export type UpdaterEvents = {
  "update-downloaded": [];
  "update-not-available": [];
  error: [Error];
  "before-quit-for-update": [];
};

export interface MacOnly {
  showDock(): void;
  hideDock(): void;
  setDockIcon(image: ShellImage): void;
  setBadge(count: number): void;
  setTrayTitle(tray: Tray, text: string): void;
  showWindowButtons(window: AppWindow, on: boolean): void;
  updater: Events<UpdaterEvents> & { checkForUpdates(): void; quitAndInstall(): void };
}
