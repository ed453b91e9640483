import type { Events } from "./events.ts";
import type { ShellImage } from "./images.ts";
import type { Rect } from "./windows.ts";

/** Null = no tray. */
export interface Trays {
  create(image: ShellImage): Promise<Tray | null>;
}

/** Windows. */
export interface Tray extends Events<{ click: []; "right-click": []; "mouse-enter": []; "mouse-leave": [] }> {
  setImage(image: ShellImage): void;
  setToolTip(text: string): void;
  bounds(): Rect;
  isDestroyed(): boolean;
  destroy(): void;
  /** The icon opens it by itself (not on Windows). */
  setMenu(items: MenuItem[]): void;
  /** At the mouse (Windows). */
  popUpMenu(items: MenuItem[]): void;
}

export type MenuItem = "separator" | { label: string; enabled?: boolean; icon?: ShellImage; click?: () => void };
