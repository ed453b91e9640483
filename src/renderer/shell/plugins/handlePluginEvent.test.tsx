/*
 * Sends plugin events through the real handler, with scripted stores, health answers and telemetry
 * sink around it. The setup opens a reauthorization flow for one listed plugin and hands back a
 * function that sends one event. The table counts the effects of single events, and the last test
 * sends a run of them to follow the reporting of failures.
 */
import type { PluginLifecycleEvent } from "@korvane/protocol";
import { expect, test, vi } from "vitest";
import { configureTelemetrySinks } from "../../telemetry/trackTelemetryEvent.ts";
import { acquireContextLease } from "../operations/contextLease.ts";
import { queryClient } from "../operations/queryClient.ts";
import { ACME, BETA, beSignedIn, scriptPage } from "../scriptedPage.fixture.tsx";
import { useShellSlots } from "../slots/shellSlots.ts";
import { handlePluginEvent } from "./handlePluginEvent.ts";

function reauthorize(isHealthy = () => true) {
  const page = scriptPage();
  beSignedIn(ACME);
  const [markCompleted, clear, sink] = [vi.fn(), vi.fn(), vi.fn()];
  const key = (name: string) => () => ["plugins", name];
  const flows = { lark: { kind: "reauthorize" } as const };
  configureTelemetrySinks({ sink });
  // The telemetry event needs both the id and the plugin type from this cached list; without the
  // entry no authorization would be counted.
  queryClient.setQueryData(["plugins", "list"], [{ id: "p1", name: "lark", pluginType: "cli" }]);
  useShellSlots.setState({
    plugins: {
      usePluginInstallFlowStore: { getState: () => ({ flows, markCompleted, reset: () => {} }) },
      usePluginSyncStatusStore: { getState: () => ({ clear, reset: () => {} }) },
      pluginQueryKeys: {
        list: key("list"),
        health: key("health"),
        skills: key("a"),
        update: key("b"),
        userProfile: key("c"),
      },
      pluginHealthQuery: () => ({ queryKey: ["plugins", "health"], queryFn: () => ({ healthy: isHealthy() }) }),
      // The profile sync fails in every row, which shows that its rejection doesn't keep the flow
      // from ending.
      syncPluginUserProfile: () => Promise.reject(new Error("No profile")),
    },
  });
  // The lease is taken once, so `handle` still holds the first company's lease after somebody
  // signs in to another.
  const contextLease = acquireContextLease();
  // The name has spaces around it and must be trimmed to find the flow `lark`.
  const handle = (type: string, state: string) =>
    handlePluginEvent({ event: { type, state, name: " lark " } as PluginLifecycleEvent, queryClient, contextLease });
  return { ...page, handle, markCompleted, clear, sink };
}

// `ends` counts completed flows, `clears` cleared sync states and `events` telemetry events. An
// absent `toasts` means none.
test.each([
  { type: "plugin.installed", state: "installed", ends: 1, clears: 0, events: 1 },
  { type: "plugin.installed", state: "installed", ends: 0, clears: 0, events: 0, isHealthy: () => false },
  { type: "plugin.updated", state: "updated", ends: 1, clears: 0, events: 0 },
  { type: "plugin.install_failed", state: "install_failed", ends: 1, clears: 1, events: 0 },
  { type: "plugin.state_changed", state: "pending_auth", ends: 0, clears: 1, events: 0 },
  { type: "plugin.state_changed", state: "not_installed", ends: 1, clears: 1, events: 0, toasts: 1 },
])("$type to $state ends $ends flow and counts $events authorization", async (row) => {
  const { handle, markCompleted, clear, sink, toasts } = reauthorize(row.isHealthy);
  await handle(row.type, row.state);
  const calls = [markCompleted, clear, sink].map(({ mock }) => mock.calls.length);
  expect([...calls, toasts.length]).toEqual([row.ends, row.clears, row.events, row.toasts ?? 0]);
  expect(queryClient.getQueryState(["plugins", "list"])?.isInvalidated).toBe(true);
});

test("a failure is reported once until the plugin recovers, and not at all after a company switch", async () => {
  const { handle, reports } = reauthorize();
  // The first and the third `update_failed` are reported. The second finds its key still failing,
  // and each `updated` takes the key out again.
  for (const step of ["updated", "update_failed", "update_failed", "updated", "update_failed", "updated"]) {
    await handle(`plugin.${step}`, step);
  }
  // The run ended with `updated`, so the gate is open. Only the lease, which is no longer current,
  // holds back a third report.
  beSignedIn(BETA);
  await handle("plugin.update_failed", "update_failed");
  expect(reports().map(({ code }) => code)).toEqual(["PLUGIN_UPDATE_FAILED", "PLUGIN_UPDATE_FAILED"]);
});
