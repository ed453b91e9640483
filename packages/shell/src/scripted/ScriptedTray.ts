import type { MenuItem, Tray, TrayEvents } from "../api/trays.ts";
import type { Rect } from "../api/windows.ts";
import { Emitter } from "../Emitter.ts";

/** A tray icon that only a test can see and click. */
export class ScriptedTray extends Emitter<TrayEvents> implements Tray {
  #toolTip = "";
  #menu: MenuItem[] | undefined;
  #poppedUp: MenuItem[] = [];
  #isDestroyed = false;

  setImage(): void {
    // Nobody looks at it.
  }

  setToolTip(text: string): void {
    this.#toolTip = text;
  }

  setMenu(items: MenuItem[]): void {
    this.#menu = items;
  }

  popUpMenu(items: MenuItem[]): void {
    this.#poppedUp = items;
  }

  bounds(): Rect {
    return { x: 1500, y: 970, width: 24, height: 24 };
  }

  isDestroyed(): boolean {
    return this.#isDestroyed;
  }

  destroy(): void {
    this.#isDestroyed = true;
  }

  look(): { toolTip: string; menu: string[] } {
    return { toolTip: this.#toolTip, menu: this.#openMenu().map((item) => (item === "separator" ? item : item.label)) };
  }

  choose(label: string): void {
    const items = this.#openMenu().filter((item) => item !== "separator");
    const item = items.find((candidate) => candidate.label === label);
    if (!item || item.enabled === false) throw new Error(`The tray menu has no enabled item "${label}".`);
    item.click?.();
  }

  /** Without a menu of its own, as on Windows, the icon shows what a right click pops up. */
  #openMenu(): MenuItem[] {
    if (!this.#menu) this.emit("right-click");
    return this.#menu ?? this.#poppedUp;
  }
}
