/** Whether this page stands in the traffic monitor's window, and not in the main one. */
export function isTrafficMonitorWindow(): boolean {
  return new URLSearchParams(location.search).get("browserTrafficMonitor") === "1";
}
