import { setTimeout as sleep } from "node:timers/promises";
import { Programs } from "../../desktop/Programs.ts";
import { ShellUnavailableError } from "../../ShellUnavailableError.ts";
import type { ChromiumProcess } from "../ChromiumProcess.ts";

const TOOL_TIMEOUT_MS = 3000;
const APPEAR_TIMEOUT_MS = 5000;

/** What Chromium can't do with its own windows, done from outside with xdotool and wmctrl. */
export class XWindows {
  readonly #claimed = new Set<string>();
  readonly #missingTools = new Set<string>();
  readonly #programs: Programs;

  constructor(
    private readonly browser: ChromiumProcess,
    private readonly warn: (message: string) => void,
  ) {
    this.#programs = new Programs(browser.options.env);
  }

  /** The ids of the browser's windows on screen. */
  async visible(): Promise<string[]> {
    const { pid } = this.browser;
    const { windowClass } = this.browser.options;
    const found = await this.#run(
      "xdotool",
      "search",
      "--all",
      "--onlyvisible",
      "--pid",
      `${pid}`,
      "--class",
      windowClass,
    );
    return found.split("\n").filter(Boolean);
  }

  /** The window that has appeared since `before` was taken. */
  async claimNew(before: string[], hasClosed: () => boolean): Promise<string | undefined> {
    const deadline = performance.now() + APPEAR_TIMEOUT_MS;
    while (!hasClosed() && !this.#missingTools.has("xdotool") && performance.now() < deadline) {
      const id = (await this.visible()).find((other) => !before.includes(other) && !this.#claimed.has(other));
      if (id) {
        this.#claimed.add(id);
        return id;
      }
      await sleep(10);
    }
    return undefined;
  }

  release(id: string): void {
    this.#claimed.delete(id);
  }

  async do(action: "windowmap" | "windowunmap" | "windowactivate" | "windowraise", id: string): Promise<void> {
    // Mapping is waited for, as a window manager ignores what is asked of a window that it doesn't show yet.
    await this.#run("xdotool", action, ...(action.endsWith("map") ? ["--sync"] : []), id);
  }

  async isActive(id: string): Promise<boolean> {
    return (await this.#run("xdotool", "getactivewindow")).trim() === id;
  }

  async keepAbove(id: string, on: boolean): Promise<void> {
    await this.#run("wmctrl", "-i", "-r", id, "-b", `${on ? "add" : "remove"},above`);
  }

  /** The tool's output. It fails whenever a window has just gone or none matches, so that is no news. */
  async #run(tool: "xdotool" | "wmctrl", ...args: string[]): Promise<string> {
    try {
      return String((await this.#programs.run(tool, args, { timeoutMs: TOOL_TIMEOUT_MS })).stdout);
    } catch (error) {
      if (!(error instanceof ShellUnavailableError) || this.#missingTools.has(tool)) return "";
      this.#missingTools.add(tool);
      this.warn(`Windows can't be hidden or raised. ${error.message}`);
      return "";
    }
  }
}
