import type { LogBrowserMode } from "../../../../telemetry/log/BrowserConsoleLog.ts";
import type { NativeCdpBrowser } from "../../devtools/NativeCdpBrowser.ts";
import type { ObservedPage } from "../../launcher/hooks/PageHooks.ts";
import type { OpenStore } from "../../stores/OpenStore.ts";
import { runStoreLoginAutofill } from "./runStoreLoginAutofill.ts";

export interface NativeAutofillParts {
  store: Pick<OpenStore, "storeId" | "info" | "rulePack" | "onWillClose">;
  /** False from the moment of a close, a logout or a company switch. */
  isCurrent(): boolean;
  getBrowser(): Promise<Pick<NativeCdpBrowser, "listPages" | "evaluate"> | null | undefined>;
  fetchTotpCode(): Promise<string | null>;
  logBrowserMode: LogBrowserMode;
}

/** A page is reported before its form is there. */
const ATTEMPT_DELAYS_MS = [150, 750, 1500];

/** Fills one launch's login and code pages. A tab gets the login once, and a code whenever it asks for one. */
export class NativeAutofill {
  private readonly timers = new Set<NodeJS.Timeout>();
  private readonly filledPageIds = new Set<string>();
  private readonly busyPageIds = new Set<string>();

  constructor(private readonly parts: NativeAutofillParts) {
    parts.store.onWillClose(() => {
      for (const timer of this.timers) clearTimeout(timer);
    });
  }

  schedule(page: ObservedPage): void {
    const { store, isCurrent, logBrowserMode } = this.parts;
    for (const delayMs of ATTEMPT_DELAYS_MS) {
      const timer = setTimeout(() => {
        this.timers.delete(timer);
        this.attempt(page).catch((error) => {
          if (isCurrent())
            logBrowserMode("warn", "[autofill] native autofill failed", { storeId: store.storeId, error });
        });
      }, delayMs);
      this.timers.add(timer);
    }
  }

  private async attempt({ pageId, url }: ObservedPage): Promise<void> {
    const { store, isCurrent, getBrowser, fetchTotpCode } = this.parts;
    const { rulePack, info } = store;
    if (!rulePack || !info.credentials || !isCurrent()) return;
    const browser = await getBrowser();
    const isStillThere = (await browser?.listPages())?.some((page) => page.pageId === pageId && page.url === url);
    if (!browser || !isStillThere || !isCurrent() || this.busyPageIds.has(pageId)) return;
    this.busyPageIds.add(pageId);
    try {
      const filled = await runStoreLoginAutofill({
        url,
        rulePack,
        credentials: this.filledPageIds.has(pageId) ? undefined : info.credentials,
        evaluate: async (script) => isCurrent() && browser.evaluate(pageId, script, isCurrent),
        fetchTotpCode,
      });
      // Some marketplaces ask for the password on a page of its own.
      if (filled === "credentials") this.filledPageIds.add(pageId);
    } finally {
      this.busyPageIds.delete(pageId);
    }
  }
}
