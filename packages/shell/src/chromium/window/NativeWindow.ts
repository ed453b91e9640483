import { setTimeout as sleep } from "node:timers/promises";
import type { DevToolsSession } from "../devtools/DevToolsPipe.ts";
import type { WindowBounds, WindowState } from "../devtools/protocol.ts";
import type { XWindows } from "./XWindows.ts";

/** Where a window is: on an X server with or without a known id, or nowhere. */
export type Surface = { type: "x11"; tools: XWindows; id: string } | { type: "unknown" } | { type: "headless" };

const STATE_CHANGE_TIMEOUT_MS = 1500;

/** The window as Chromium and the window manager have it. Each call settles when it has taken effect. */
export class NativeWindow {
  constructor(
    private readonly browser: DevToolsSession,
    private readonly page: DevToolsSession,
    private readonly targetId: string,
    private readonly windowId: number,
    private readonly surface: Surface,
  ) {}

  async read(): Promise<WindowBounds> {
    return (await this.browser.send("Browser.getWindowForTarget", { targetId: this.targetId })).bounds;
  }

  async setState(wanted: WindowState): Promise<void> {
    let state = (await this.read()).windowState;
    // Chromium leaves these two only for "normal", and then arrives at what it was before them.
    if (state !== wanted && (state === "minimized" || state === "fullscreen"))
      state = await this.#leave(state, "normal");
    if (state !== wanted) await this.#leave(state, wanted);
  }

  async setBounds(bounds: Partial<WindowBounds>): Promise<void> {
    await this.setState("normal");
    await this.browser.send("Browser.setWindowBounds", { windowId: this.windowId, bounds });
  }

  /** An unmapped page keeps its animation frames, unlike a minimized one. */
  async hide(): Promise<void> {
    if (this.surface.type === "x11") await this.surface.tools.do("windowunmap", this.surface.id);
    if (this.surface.type === "unknown") await this.setState("minimized");
  }

  /** The window manager has forgotten the state of a hidden window: the caller sets it again. */
  async show(): Promise<void> {
    if (this.surface.type === "x11") await this.surface.tools.do("windowmap", this.surface.id);
  }

  async activate(): Promise<void> {
    if (this.surface.type === "x11") await this.surface.tools.do("windowactivate", this.surface.id);
    this.page.post("Page.bringToFront");
  }

  /** After being minimized, a window can be the active one while its page gets no keys until it is clicked. */
  async regainKeyboard(): Promise<void> {
    if (this.surface.type !== "x11") return;
    if (await this.surface.tools.isActive(this.surface.id)) this.page.post("Page.bringToFront");
  }

  async raise(): Promise<void> {
    if (this.surface.type === "x11") await this.surface.tools.do("windowraise", this.surface.id);
  }

  async keepAbove(on: boolean): Promise<void> {
    if (this.surface.type === "x11") await this.surface.tools.keepAbove(this.surface.id, on);
  }

  async #leave(from: WindowState, windowState: WindowState): Promise<WindowState> {
    await this.browser.send("Browser.setWindowBounds", { windowId: this.windowId, bounds: { windowState } });
    const deadline = performance.now() + STATE_CHANGE_TIMEOUT_MS;
    for (;;) {
      const state = (await this.read()).windowState;
      if (state !== from || performance.now() > deadline) return state;
      await sleep(10);
    }
  }
}
