import { askLanguage } from "../browserServer.ts";
import { chrome } from "../chrome.ts";
import type { ExtensionMessage } from "../messages.ts";
import { oneAtATime } from "../oneAtATime.ts";
import { textsIn } from "../texts.ts";

/** The browser stops a worker that has called nothing for 30 s, and an open stream neither counts nor wakes it. */
const STAY_AWAKE_MS = 20_000;

/** Tells every tab whether the agent is at work in this browser. */
export class AgentOverlay {
  /** What the overlay says; null while there is none. */
  label: string | null = null;
  private isBusy = false;
  private readonly refresh = oneAtATime(() => this.tellTabs());

  start(): void {
    setInterval(() => void chrome.runtime.getPlatformInfo(), STAY_AWAKE_MS);
    // The worker before this one may have left an overlay standing.
    this.refresh();
  }

  setBusy(isBusy: boolean): void {
    if (isBusy === this.isBusy) return;
    this.isBusy = isBusy;
    this.refresh();
  }

  private async tellTabs(): Promise<void> {
    this.label = this.isBusy ? textsIn(await askLanguage()).agentAtWork : null;
    const message: ExtensionMessage = { type: "overlay", label: this.label };
    // Not waited for: a tab may have no content script, or be held up by a dialog.
    for (const { id } of await chrome.tabs.query({})) chrome.tabs.sendMessage(id, message).catch(() => {});
  }
}
