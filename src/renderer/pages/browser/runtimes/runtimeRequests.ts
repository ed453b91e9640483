import type { RuntimeTarget } from "@korvane/protocol";
import { textLookup } from "#shared/i18n/textLookup.ts";
import { currentLanguage } from "../../../i18n/i18n.ts";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { browserPageTexts } from "../browserPageTexts.ts";
import { isSameRuntimeTarget } from "./RuntimesView.ts";

// Nobody waits for these: what comes of them is told by the events.

/** A launch that is refused before it starts has no event, and so is told here. */
export function requestLaunch(target: RuntimeTarget): void {
  let hasStarted = false;
  const stop = window.browserModeAPI.onEvent((event) => {
    if (event.type === "runtime:launching" && isSameRuntimeTarget(event.target, target)) hasStarted = true;
  });
  window.browserModeAPI
    .openRuntime(target)
    .catch(() => {
      const t = textLookup(browserPageTexts, currentLanguage());
      if (!hasStarted) toast.error({ title: t("launchRefused"), description: t("launchRefusedReason") });
    })
    .finally(stop);
}

export function requestClose(target: RuntimeTarget): void {
  window.browserModeAPI.closeRuntime(target).catch((error) => console.warn("[browser-page] close failed", error));
}

export function requestFocus(storeId: string): void {
  window.browserModeAPI.focusRuntime(storeId).catch((error) => console.warn("[browser-page] focus failed", error));
}
