/*
 * Waits for the agent's first readiness, then sends a page view to web analytics and a launch
 * event to telemetry. The page view goes out first and doesn't depend on the lookups that the
 * launch event awaits.
 */
import { useEffect } from "react";
import { trackTelemetryEvent } from "../../telemetry/trackTelemetryEvent.ts";
import { shellSlots } from "../slots/shellSlots.ts";
import { useAppState } from "../state/useAppStateStore.ts";
import { isOnline } from "../useOnlineStatus.ts";
import { sendAnalyticsEvent } from "./webAnalytics.ts";

/** Counts the launch once for each load of the page, when the agent first becomes ready. */
export function useLaunchAnalytics(): void {
  const hasLaunched = useAppState(({ agentEverReady }) => agentEverReady);
  useEffect(() => {
    if (!hasLaunched) return;
    sendAnalyticsEvent("page_view");
    // An effect can't await, so a failed tab count or identity lookup ends here and costs the
    // launch event alone.
    trackClientLaunch().catch((error) => console.warn("[AppRuntime] the launch was not counted", error));
  }, [hasLaunched]);
}

async function trackClientLaunch(): Promise<void> {
  const tabCount = await shellSlots().countRestoredTabs();
  const { arch } = await window.systemAPI.getAppIdentity();
  // The duration runs from the page's time origin and includes both awaits above.
  trackTelemetryEvent("client_launch", {
    os: window.desktopAPI.platform,
    arch,
    launch_duration_ms: Math.round(performance.now()),
    restore_tab_count: tabCount,
    network_status: isOnline() ? "online" : "offline",
  });
}
