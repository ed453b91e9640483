import type { Sender } from "./channels.ts";

/** How a test plays the user and the system. */
export interface Control {
  /** Changes the named facts. An empty `openError` or `loadError` makes opening or loading work again. */
  set(state: {
    online?: boolean;
    locale?: string;
    tray?: boolean;
    notifications?: boolean;
    secureStorage?: boolean;
    openError?: string;
    loadError?: string;
  }): Promise<void>;
  emit(
    event:
      | "second-instance"
      | "open-url"
      | "activate"
      | "suspend"
      | "resume"
      | "session-end"
      | "update-downloaded"
      | "before-quit-for-update",
    ...args: unknown[]
  ): Promise<void>;
  /**
   * Queues the reply for the next such dialog: a button's index or `{ button, checked }` for "message", paths for
   * "open", a path or null for "save". A dialog without a reply rejects.
   */
  answer(dialog: "message" | "open" | "save", reply: unknown): Promise<void>;
  /**
   * What the user would have seen, oldest first. `data` is `{ dialog, ...options }` for a dialog, the options for a
   * notification, `{ url }`, `{ path }` or `{ shownInFolder }` for "opened", `{ call, ...arguments }` for what the
   * dock or taskbar was told ("badge"), and `{ args }` or the updater's `{ call }` for "relaunch".
   */
  recorded(): Promise<{ kind: "dialog" | "notification" | "opened" | "badge" | "relaunch"; data: any }[]>;
  /** The labels of the menu, with "separator" for a line; null when there is no tray icon. */
  tray(): Promise<{ toolTip: string; menu: string[] } | null>;
  /** Clicks the menu item with the label, or without one the icon itself. */
  clickTray(label?: string): Promise<void>;
  /** `index` counts the notifications shown so far, from 0. */
  notification(index: number, event: "click" | "close" | "failed"): Promise<void>;
  exitHelper(serviceName: string, code: number): Promise<void>;
  /** Makes the next message on the channel vanish, with its port. */
  loseNext(channel: string): Promise<void>;
  /** The page of the open window with that index, by default the first. */
  page(index?: number): TestPage;
}

export type PointerButton = "left" | "middle" | "right";

/** In pixels from the page's top left corner. */
export interface Point {
  x: number;
  y: number;
}

export interface TestPage {
  /** Calls a function that the bridge exposes, such as "desktopAPI.dialog.pickFile". */
  call(member: string, ...args: unknown[]): Promise<any>;
  /** Subscribes through the exposed function on first use, and gives all payloads so far. */
  heard(member: string): Promise<any[]>;
  /** Closes the window as the user does. */
  close(): Promise<void>;
  crash(): Promise<void>;
  hang(ms: number): Promise<void>;
  reload(): Promise<void>;
  /** Makes a request past the bridge. Only the in-memory shell can. */
  raw(channel: string, args: unknown[], from?: Partial<Sender>): Promise<any>;
  /** This member and those below need a real window. */
  evaluate<T>(fn: (...args: any[]) => T, ...args: unknown[]): Promise<T>;
  waitFor(selector: string): Promise<void>;
  click(selector: string, button?: PointerButton): Promise<void>;
  /** The middle of the element, once it is visible, uncovered and at rest. */
  pointOf(selector: string): Promise<Point>;
  /** To a point or the middle of an element. With a button held it drags there, in several steps. */
  movePointer(to: string | Point): Promise<void>;
  /** Holds a button down where the pointer is, until `releasePointer`. */
  pressPointer(button?: PointerButton): Promise<void>;
  releasePointer(): Promise<void>;
  /** Presses on `from`, moves to `to` and lets go. */
  drag(from: string | Point, to: string | Point): Promise<void>;
  /** Sizes the window so that its page is this large. Fails below the window's least size. */
  resize(width: number, height: number): Promise<void>;
  type(text: string): Promise<void>;
  press(key: string): Promise<void>;
  drop(selector: string, paths: string[]): Promise<void>;
  screenshot(file: string): Promise<void>;
}
