/*
 * Simulates one window with plain fields and emitted events, while a `MemoryDocument` stands for
 * its page. A load, a close and a full-screen change finish in steps put off with `later`, so
 * callers see the request return before its outcome is told. Because such a step may find the
 * window changed, the load steps compare the document they began with to the current one. A crash
 * only takes the document away and a reload brings a new one, whereas destroying the window is
 * final.
 */
import type { BridgeScript } from "../../api/bridge.ts";
import type { Sender } from "../../api/channels.ts";
import type { Platform } from "../../api/platform.ts";
import type { Port } from "../../api/port.ts";
import type { Rect, WindowEvents, WindowOptions } from "../../api/windows.ts";
import type { ClosableWindow } from "../../app/closeWindows.ts";
import { Emitter, isAllowed } from "../../Emitter.ts";
import type { ChannelTable } from "../../messaging/ChannelTable.ts";
import { addressOf, destroyedWindowError } from "../../windowTerms.ts";
import { later } from "./later.ts";
import { MemoryDocument } from "./MemoryDocument.ts";
import { unusedPid } from "./unusedPid.ts";

export interface WindowSurroundings {
  platform: Platform;
  channels: ChannelTable;
  bridge: BridgeScript | undefined;
  loadError(): string;
  onFocus(): void;
}

/** A window that keeps its state and tells of changes, with a page that is nothing but its bridge. */
export class MemoryWindow extends Emitter<WindowEvents> implements ClosableWindow {
  /** Missing after a crash and after the window has closed. */
  document: MemoryDocument | undefined;
  /**
   * Moves only forward. `destroy` may skip "closing", which marks a close that was allowed but has
   * yet to happen.
   */
  #life: "open" | "closing" | "destroyed" = "open";
  #isShown: boolean;
  #isMinimized = false;
  #isMaximized = false;
  #isFullScreen = false;
  #isLoading = false;
  #wasReady = false;
  #bounds: Rect;
  readonly #pid = unusedPid();

  constructor(
    readonly id: number,
    readonly options: WindowOptions,
    private readonly surroundings: WindowSurroundings,
  ) {
    super();
    this.#isShown = options.show ?? true;
    this.#bounds = { x: 0, y: 0, width: options.width, height: options.height };
    this.reload();
  }

  url(): string {
    return addressOf(this.options);
  }

  processId(): number | undefined {
    return this.document && this.#pid;
  }

  isDestroyed(): boolean {
    return this.#life === "destroyed";
  }

  isVisible(): boolean {
    return this.#isShown && !this.isDestroyed();
  }

  isMinimized(): boolean {
    return this.#isMinimized;
  }

  isMaximized(): boolean {
    return this.#isMaximized;
  }

  isFullScreen(): boolean {
    return this.#isFullScreen;
  }

  isLoadingMainFrame(): boolean {
    return this.#isLoading;
  }

  isCrashed(): boolean {
    // An open window without a document can only have lost it to `unload`, as `reload` puts a new
    // one in place before it returns.
    return !this.document && !this.isDestroyed();
  }

  show(): void {
    this.showInactive();
    this.focus();
  }

  showInactive(): void {
    // Comes before the check below, since a minimized window still counts as shown and would
    // otherwise stay minimized.
    this.restore();
    if (this.#isShown) return;
    this.#isShown = true;
    this.emit("show");
  }

  hide(): void {
    if (!this.#isShown) return;
    this.#isShown = false;
    this.emit("hide");
  }

  focus(): void {
    // A hidden or minimized window cannot take the focus, so the call is dropped without an error.
    if (this.isVisible() && !this.#isMinimized) this.surroundings.onFocus();
  }

  minimize(): void {
    if (this.#isMinimized) return;
    this.#isMinimized = true;
    this.emit("minimize");
  }

  restore(): void {
    if (!this.#isMinimized) return;
    this.#isMinimized = false;
    this.emit("restore");
  }

  maximize(): void {
    this.restore();
    this.#isMaximized = true;
  }

  unmaximize(): void {
    this.#isMaximized = false;
  }

  setFullScreen(on: boolean): void {
    if (this.#isFullScreen === on) return;
    this.#isFullScreen = on;
    // The state has changed already, but listeners hear of it a step later. Switching on and
    // straight off again emits both events, in that order.
    later(() => this.emit(on ? "enter-full-screen" : "leave-full-screen"));
  }

  bounds(): Rect {
    return { ...this.#bounds };
  }

  setBounds(bounds: Rect): void {
    const { minWidth = 0, minHeight = 0 } = this.options;
    // Sizes below the minimum are raised, not refused: with a `minWidth` of 400, a width of 300
    // becomes 400. The position is taken as given.
    this.#bounds = { ...bounds, width: Math.max(bounds.width, minWidth), height: Math.max(bounds.height, minHeight) };
    this.#isMaximized = false;
  }

  // Without a screen these three have nothing to change.
  moveTop(): void {}
  setAlwaysOnTop(): void {}
  openDevTools(): void {}

  close(): void {
    this.tryClose();
  }

  tryClose(): boolean {
    // A second close while the first is under way asks the listeners nothing and counts as a
    // success.
    if (this.#life !== "open") return true;
    if (!isAllowed((event) => this.emit("close", event))) return false;
    // A "close" listener may have destroyed the window meanwhile, and that must not be turned back
    // into "closing".
    if (this.#life === "open") this.#life = "closing";
    later(() => this.destroy());
    return true;
  }

  destroy(): void {
    if (this.isDestroyed()) return;
    // Set before anything is emitted, so that "closed" listeners find the window destroyed and a
    // nested `destroy` returns at once.
    this.#life = "destroyed";
    this.unload();
    this.emit("closed");
  }

  send(channel: string, payload?: unknown): void {
    this.#requireAlive();
    this.document?.connection.send(channel, payload);
  }

  sendPort(channel: string, payload: unknown, port: Port): void {
    this.#requireAlive();
    // With no page to receive the port, it is closed here instead of being left open with nobody
    // at its other end.
    if (this.document) this.document.connection.send(channel, payload, port);
    else port.close();
  }

  sender(): Sender {
    return { window: this, isMainFrame: true, url: this.url() };
  }

  /**
   * Also does the first load, from the constructor, and revives a crashed window.
   */
  reload(): void {
    this.unload();
    const document = new MemoryDocument(this.surroundings.channels, () => this.sender());
    this.document = document;
    this.#isLoading = true;
    later(() => {
      // Another reload, a crash or a close came first, so this load must emit nothing.
      if (this.document !== document) return;
      this.emit("navigation-started", { inPage: false });
      const { bridge, platform } = this.surroundings;
      // Read when the load starts, so a test can still set an error right after it has created the
      // window. With an error the bridge does not run.
      const error = this.surroundings.loadError();
      if (bridge && !error) document.run(bridge, platform);
      // One step further on, so that steps the bridge script put off while it ran come before the
      // loading events.
      later(() => this.document === document && this.#finishLoading(error));
    });
  }

  unload(): void {
    this.document?.unload();
    this.document = undefined;
    this.#isLoading = false;
  }

  #finishLoading(error: string): void {
    this.#isLoading = false;
    if (error) this.emit("failed-loading", error);
    else this.emit("finished-loading");
    // A listener of the event above may have destroyed the window.
    if (this.isDestroyed()) return;
    this.emit("stopped-loading");
    // Told once per window, on its first successful load. If the first load fails, a later reload
    // that succeeds still emits it.
    if (error || this.#wasReady) return;
    this.#wasReady = true;
    this.emit("ready-to-show");
  }

  #requireAlive(): void {
    if (this.isDestroyed()) throw destroyedWindowError();
  }
}
