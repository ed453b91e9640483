import { browserModeErrorCode } from "#shared/browser-mode/BrowserModeError.ts";
import type { NativeCdpBrowser } from "../../devtools/NativeCdpBrowser.ts";
import { type HookSurroundings, logHookFailure } from "./HookSurroundings.ts";

/** Opens our side panel once in a browser's life: with its window, before somebody types, since it takes the keys. */
export class SidePanelOpener {
  private state: "closed" | "opening" | "opened" = "closed";

  constructor(private readonly surroundings: HookSurroundings) {}

  /** For every report of a page; after a failure the next one tries again. Never fails. */
  async offerPage(browser: NativeCdpBrowser, pageId: string): Promise<void> {
    if (this.state !== "closed") return;
    this.state = "opening";
    const { runtimeKey, log } = this.surroundings;
    try {
      await browser.openSidePanel(pageId);
      this.state = "opened";
      log("log", "[native-cdp] opened sidepanel", { runtimeKey, pageId });
    } catch (error) {
      this.state = "closed";
      logHookFailure(this.surroundings, "open sidepanel", pageId, error);
      // The browser was busy, and may have no further page to report.
      if (browserModeErrorCode(error) === "CDP_COMMAND_TIMEOUT") await this.offerPage(browser, pageId);
    }
  }
}
