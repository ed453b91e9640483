import { setTimeout as delay } from "node:timers/promises";
import type { NativeCdpBrowser } from "../../devtools/NativeCdpBrowser.ts";
import type { HookSurroundings } from "./HookSurroundings.ts";

const SIDE_PANEL_TRIGGER_SELECTOR = "#__kv_sp_trigger__";
const READ_STATUS = `document.querySelector("${SIDE_PANEL_TRIGGER_SELECTOR}")?.getAttribute("data-kv-sidepanel-status")`;
const ATTEMPTS = 200;
const PAUSE_MS = 100;

/** Opens our side panel once in a browser's life. Only a click may do that, so the extension puts a trigger into pages. */
export class SidePanelOpener {
  private state: { name: "closed" | "opened" } | { name: "opening"; pageId: string } = { name: "closed" };

  constructor(private readonly surroundings: HookSurroundings) {}

  /** For every report of a page. Never fails. */
  async offerPage(browser: NativeCdpBrowser, pageId: string, url: string): Promise<void> {
    if (this.state.name !== "closed" || !/^https?:/.test(url)) return;
    const opening = { name: "opening", pageId } as const;
    this.state = opening;
    const isWanted = () => this.state === opening && !browser.isDisconnected();
    if (await openSidePanelThroughTrigger(browser, pageId, isWanted)) {
      this.state = { name: "opened" };
      const { runtimeKey, log } = this.surroundings;
      log("log", "[native-cdp] opened sidepanel through extension trigger", { runtimeKey, pageId });
    } else if (this.state === opening) {
      this.state = { name: "closed" };
    }
  }

  forgetPage(pageId: string): void {
    if (this.state.name === "opening" && this.state.pageId === pageId) this.state = { name: "closed" };
  }
}

/** A page between two documents answers nothing, which counts as not clicked. */
async function openSidePanelThroughTrigger(browser: NativeCdpBrowser, pageId: string, isWanted: () => boolean) {
  let isClicked = false;
  for (let attempt = 0; attempt < ATTEMPTS && isWanted(); attempt++) {
    isClicked ||= await browser.clickSelector(pageId, SIDE_PANEL_TRIGGER_SELECTOR).catch(() => false);
    const status: unknown = isClicked && (await browser.evaluate(pageId, READ_STATUS).catch(() => undefined));
    if (status === "done") return true;
    isClicked = status === "pending";
    await delay(PAUSE_MS, undefined, { ref: false });
  }
  return false;
}
