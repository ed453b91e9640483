/*
 * Holds the attached browsers and the newest identity update in one closure. A sync stores its
 * update before handing it to all of them, so a browser that attaches later gets the same one at
 * once.
 */
import type { ErrorReportIdentityUpdate } from "#shared/auth/sessionRecords.ts";
import type { NativeCdpBrowser } from "../NativeCdpBrowser.ts";

type IdentityReceiver = Pick<NativeCdpBrowser, "syncExtensionErrorReportIdentity">;

/** Keeps the extension of every connected browser on the latest identity. One browser's failure holds up no other. */
export function createExtensionErrorReportIdentitySync() {
  const browsers = new Set<IdentityReceiver>();
  let latest: ErrorReportIdentityUpdate = { generation: 0, identity: null };

  async function handLatestTo(receivers: IdentityReceiver[]): Promise<void> {
    // The async arrow turns even a synchronous throw into a rejection, which allSettled absorbs.
    await Promise.allSettled(receivers.map(async (browser) => browser.syncExtensionErrorReportIdentity(latest)));
  }

  return {
    attachBrowser(browser: IdentityReceiver): Promise<void> {
      browsers.add(browser);
      return handLatestTo([browser]);
    },
    detachBrowser(browser: IdentityReceiver): void {
      browsers.delete(browser);
    },
    async sync(update: ErrorReportIdentityUpdate): Promise<void> {
      // After generation 2, a late 1 is dropped, while another 2 still replaces it.
      if (update.generation < latest.generation) return;
      latest = update;
      await handLatestTo([...browsers]);
    },
  };
}
