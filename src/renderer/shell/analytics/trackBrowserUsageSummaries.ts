/*
 * Passes browser usage summaries from the bridge on to telemetry once they match the expected
 * shape; one that doesn't is dropped without a log. The function returned by the bridge
 * subscription goes straight back to the caller, who holds it for as long as the reporting should
 * last.
 */
import { check, openRecord, positiveInteger, z } from "@korvane/protocol";
import { trackTelemetryEvent } from "../../telemetry/trackTelemetryEvent.ts";

/** A summary without active time isn't worth an event. */
const CountedUsage = openRecord({
  target: openRecord({ kind: z.enum(["store", "direct"]) }),
  storeId: z.string(),
  storeName: z.string().optional(),
  platform: z.string().optional(),
  site: z.string().optional(),
  activeMs: positiveInteger,
});

export function trackBrowserUsageSummaries(): () => void {
  return window.browserModeAPI.onUsageSummary((summary) => {
    const usage = check(CountedUsage, summary);
    if (!usage.ok) return;
    const { target, storeId, storeName, platform, site, activeMs } = usage.value;
    // An optional field that is missing or an empty string spreads nothing, so its key is absent
    // from the event.
    trackTelemetryEvent("browser_usage_summary", {
      browser_variant: target.kind,
      store_id: storeId,
      ...(storeName && { store_name: storeName }),
      ...(platform && { platform }),
      ...(site && { site }),
      active_ms: activeMs,
      source: "browser_mode_extension",
    });
  });
}
