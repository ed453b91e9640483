import type { Rect, WindowOptions } from "../../api/windows.ts";
import { ignoreDevToolsError } from "../devtools/DevToolsPipe.ts";
import type { WindowState } from "../devtools/protocol.ts";
import type { NativeWindow } from "./NativeWindow.ts";

export type FrameEvent = "show" | "hide" | "minimize" | "restore" | "enter-full-screen" | "leave-full-screen";

type Step = (window: NativeWindow) => Promise<unknown>;

/**
 * A window's place and state. Callers see their own changes at once, while the real window follows step by step;
 * what the user does to it is read back when no step is left.
 */
export class WindowFrame {
  isVisible: boolean;
  bounds: Rect;
  #flags = { minimized: false, fullScreen: false, maximized: false };
  #onTop = false;
  #unfinishedSteps = 0;
  #isReading = false;
  #changedSinceRead = false;
  /** Too small, and not tried again: a tiling window manager refuses each time, and the page would flicker. */
  #grownFrom = "";
  #attach!: (window: NativeWindow) => void;
  #steps = new Promise<NativeWindow>((resolve) => {
    this.#attach = resolve;
  });

  constructor(
    private readonly options: WindowOptions,
    private readonly emit: (event: FrameEvent) => void,
  ) {
    this.isVisible = options.show ?? true;
    this.bounds = { x: 0, y: 0, width: options.width, height: options.height };
    const { width, height } = options;
    // Chromium opens a window as the last one was left, which may be maximized.
    this.whenOpen(async (window) => this.#flags.maximized || window.setBounds({ width, height }));
    // A page that is ready before its window was hidden needn't blink.
    this.whenOpen(async (window) => this.isVisible || window.hide());
  }

  get flags(): Readonly<{ minimized: boolean; fullScreen: boolean; maximized: boolean }> {
    return this.#flags;
  }

  /** The real window exists: the steps so far run on it. Settles when they have. */
  async attach(window: NativeWindow): Promise<void> {
    this.#attach(window);
    await this.#steps;
  }

  show(): void {
    if (this.isVisible) {
      this.change({ minimized: false });
      return;
    }
    this.isVisible = true;
    this.whenOpen((window) => window.show());
    if (this.#onTop) this.keepAbove(true);
    this.change({ minimized: false });
    this.emit("show");
  }

  hide(): void {
    if (!this.isVisible) return;
    // A minimized window is unmapped already, and would stay in the taskbar.
    if (this.#flags.minimized)
      this.whenOpen((window) => window.setState(stateOf({ ...this.#flags, minimized: false })));
    this.isVisible = false;
    this.whenOpen((window) => window.hide());
    this.emit("hide");
  }

  /** A hidden window takes on its state when it is shown. */
  change(flags: Partial<WindowFrame["flags"]>): void {
    const next = { ...this.#flags, ...flags };
    this.whileVisible((window) => window.setState(stateOf(next)));
    this.#adopt(next);
  }

  setBounds(bounds: Rect): void {
    const { minWidth = 1, minHeight = 1 } = this.options;
    const x = Math.round(bounds.x);
    const y = Math.round(bounds.y);
    const width = Math.max(Math.round(bounds.width), minWidth);
    const height = Math.max(Math.round(bounds.height), minHeight);
    this.bounds = { x, y, width, height };
    this.whenOpen((window) => window.setBounds({ left: x, top: y, width, height }));
    if (!this.isVisible) this.whenOpen((window) => window.hide());
    this.#adopt({ minimized: false, fullScreen: false, maximized: false });
  }

  keepAbove(on: boolean): void {
    this.#onTop = on;
    this.whileVisible((window) => window.keepAbove(on));
  }

  whileVisible(step: Step): void {
    if (this.isVisible) this.whenOpen(step);
  }

  /** Something may have changed: compares the real window with what we know. */
  refresh(): void {
    this.#changedSinceRead = true;
    if (!this.#isReading && this.#unfinishedSteps === 0 && this.isVisible) void this.#read();
  }

  async #read(): Promise<void> {
    this.#isReading = true;
    this.#changedSinceRead = false;
    const steps = this.#steps;
    const real = await (await steps).read().catch(ignoreDevToolsError);
    this.#isReading = false;
    if (real && steps === this.#steps) {
      const { left: x, top: y, width, height, windowState } = real;
      if (windowState !== "minimized") this.bounds = { x, y, width, height };
      this.#adopt(flagsOf(windowState, this.#flags));
      const { minWidth = 0, minHeight = 0 } = this.options;
      const size = `${width}x${height}`;
      if (windowState === "normal" && (width < minWidth || height < minHeight) && size !== this.#grownFrom) {
        this.#grownFrom = size;
        this.#growTo(minWidth, minHeight);
      }
    }
    if (this.#changedSinceRead) this.refresh();
  }

  #growTo(minWidth: number, minHeight: number): void {
    const size = { width: Math.max(this.bounds.width, minWidth), height: Math.max(this.bounds.height, minHeight) };
    this.bounds = { ...this.bounds, ...size };
    void this.#steps.then((window) => window.setBounds(size)).catch(ignoreDevToolsError);
  }

  #adopt(next: WindowFrame["flags"]): void {
    const last = this.#flags;
    this.#flags = next;
    if (last.minimized && !next.minimized) this.whileVisible((window) => window.regainKeyboard());
    if (next.minimized !== last.minimized) this.emit(next.minimized ? "minimize" : "restore");
    if (next.fullScreen !== last.fullScreen) this.emit(next.fullScreen ? "enter-full-screen" : "leave-full-screen");
  }

  whenOpen(step: Step): void {
    this.#unfinishedSteps++;
    this.#steps = this.#steps.then(async (window) => {
      await step(window).catch(ignoreDevToolsError);
      this.#unfinishedSteps--;
      this.refresh();
      return window;
    });
  }
}

function stateOf({ minimized, fullScreen, maximized }: WindowFrame["flags"]): WindowState {
  if (minimized) return "minimized";
  if (fullScreen) return "fullscreen";
  return maximized ? "maximized" : "normal";
}

/** Chromium names only the topmost state; those under it stay as they were. */
function flagsOf(state: WindowState, last: WindowFrame["flags"]): WindowFrame["flags"] {
  if (state === "minimized") return { ...last, minimized: true };
  if (state === "fullscreen") return { ...last, minimized: false, fullScreen: true };
  return { minimized: false, fullScreen: false, maximized: state === "maximized" };
}
