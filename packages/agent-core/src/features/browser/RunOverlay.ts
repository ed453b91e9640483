import { BROWSER_TOOLS } from "@korvane/protocol";
import type { ToolRun } from "../../conversation/tools/Tool.ts";
import type { AskBrowser } from "./BrowserLine.ts";

/** One browser's overlay. It stands from the first call of a run until the last run that works there is over. */
export class RunOverlay {
  readonly #runs = new Set<ToolRun>();
  #isShown = false;

  constructor(private readonly hide: () => void) {}

  async showFor(run: ToolRun, ask: AskBrowser): Promise<void> {
    if (!this.#runs.has(run)) run.signal.addEventListener("abort", () => this.#leave(run));
    this.#runs.add(run);
    if (this.#isShown) return;
    await ask(BROWSER_TOOLS.SHOW_OVERLAY, {});
    this.#isShown = !run.signal.aborted;
  }

  /** It has gone with its browser. */
  forget(): void {
    this.#isShown = false;
  }

  #leave(run: ToolRun): void {
    this.#runs.delete(run);
    if (this.#runs.size > 0) return;
    this.#isShown = false;
    this.hide();
  }
}
