import type { Events } from "./events.ts";
import type { ShellImage } from "./images.ts";
import type { Rect } from "./windows.ts";

export interface Trays {
  /** Gives null when the desktop has no tray. */
  create(image: ShellImage): Promise<Tray | null>;
}

export type TrayEvents = { click: []; "right-click": []; "mouse-enter": []; "mouse-leave": [] };

/** An icon in the tray. Its events fire only on Windows. */
export interface Tray extends Events<TrayEvents> {
  setImage(image: ShellImage): void;
  setToolTip(text: string): void;
  bounds(): Rect;
  isDestroyed(): boolean;
  destroy(): void;
  /** Sets the menu that the icon opens by itself (not on Windows). */
  setMenu(items: MenuItem[]): void;
  /** Opens a menu at the mouse (Windows only). */
  popUpMenu(items: MenuItem[]): void;
}

export type MenuItem = "separator" | { label: string; enabled?: boolean; icon?: ShellImage; click?: () => void };
