/*
 * Tests the routing panel, rules table included, on a scripted page whose bridge calls and events
 * the tests control. Each test starts with version 5 and 250 rules in place. `activate` prepares
 * the rules before it emits the status, because the status is what makes the panel ask for them.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import type { MonitoredRoutingStatus, RoutingRulesQuery } from "#shared/browser-mode/routingMonitorRecords.ts";
import { ACME, BETA, pass, scriptPage } from "../../../shell/scriptedPage.fixture.tsx";
import { TrafficRoutingPanel } from "./TrafficRoutingPanel.tsx";

/**
 * Sequence and version are the same number here; a test that needs them to differ overrides the
 * sequence.
 */
function statusOf(version: number, context = ACME): MonitoredRoutingStatus {
  const refresh = { lastSuccessAt: null, lastResult: null, refreshing: false };
  const traffic = { direct: 0, proxy: 0, failed: 0 };
  return { sequence: version, scope: { ...context, revision: 1 }, source: "remote", version, traffic, ...refresh };
}

async function showPanel() {
  const page = scriptPage();
  vi.useFakeTimers();
  render(<TrafficRoutingPanel />);
  async function activate(status: MonitoredRoutingStatus, total: number) {
    const rules = Array.from({ length: total }, (_, id) => ({ id: `d:${id}`, action: "DIRECT", type: "DOMAIN" }));
    // Answers like a paged source: with 250 rules, offset 200 gives the last 50, whatever larger
    // limit is asked for.
    page.bridge("getTrafficRoutingRules").mockImplementation(async ({ offset, limit }: RoutingRulesQuery) => ({
      ...status,
      total,
      totalRules: total,
      offset,
      rules: rules.slice(offset, offset + limit),
    }));
    await page.emit("onTrafficRoutingStatus", status);
  }
  await activate(statusOf(5), 250);
  return { ...page, activate };
}

const shown = () => document.body.textContent;
async function press(text: string) {
  fireEvent.click(screen.getByText(text));
  await pass();
}

test("the rules go back to their first page for a settled search, and when the pack shrinks", async () => {
  const { bridge, activate } = await showPanel();
  await press("Next");
  await press("Next");
  expect([shown(), screen.getByText<HTMLButtonElement>("Next").disabled]).toEqual([
    expect.stringContaining("201–250 of 250"),
    true,
  ]);
  // Offset 200 lies beyond 120 rules, so the table has to start again from the first page.
  await activate(statusOf(6), 120);
  expect(shown()).toContain("1–100 of 120");

  await press("Next");
  bridge("getTrafficRoutingRules").mockClear();
  // "s" stands for 100 ms before "sh" replaces it, and "sh" for 150 ms in all. The single expected
  // call shows that "s" was never asked for, and its offset 0 that the second page was left.
  for (const value of ["s", "sh"]) {
    fireEvent.change(screen.getByPlaceholderText("Search domain or rule ID"), { target: { value } });
    await pass(100);
  }
  await pass(50);
  expect(bridge("getTrafficRoutingRules").mock.calls).toMatchObject([[{ search: "sh", offset: 0 }]]);
});

test("an older status, another company's rules and its failure aren't shown", async () => {
  const { bridge, emit, activate } = await showPanel();
  // Its sequence, 4, is below the 5 already shown.
  await emit("onTrafficRoutingStatus", statusOf(4));
  expect(shown()).toContain("Server rules · Version 5");
  bridge("refreshTrafficRouting").mockRejectedValue(new Error("No"));
  await press("Update rules");
  expect(shown()).toContain("Update failed");

  // The version is again 5, so only the company and the sequence tell this status from the one
  // before. The old failure and the old rules must both go.
  await emit("onTrafficRoutingStatus", { ...statusOf(5, BETA), sequence: 6 });
  expect(shown()).not.toMatch(/Update failed|of 250/);
  // A one-time rejection comes before the implementation that `activate` sets, so the first load
  // fails and Retry gets the three rules.
  bridge("getTrafficRoutingRules").mockRejectedValueOnce(new Error("No"));
  await activate(statusOf(7, BETA), 3);
  await press("Retry");
  expect(shown()).toContain("1–3 of 3");
});
