/*
 * Tests the channels by which the traffic monitor's window reads the routing state, with a real
 * TrafficRoutingService and TrafficLog and mocks for the pack source and the coordinator.
 * startMonitor() loads one pack of three rules for ACME and opens the monitor. The tests then ask
 * through the monitor's page or, to be refused, through that of the desktop's first window. A
 * change of session is played by letting the coordinator's mock return another revision.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { ACME, startDesktop } from "../../../app/windows/desktop.fixture.ts";
import { TrafficLog } from "../traffic-log/TrafficLog.ts";
import { registerTrafficRoutingIpc } from "./registerTrafficRoutingIpc.ts";
import { makePack, makeRule } from "./routingPack.fixture.ts";
import { TrafficRoutingService } from "./TrafficRoutingService.ts";
import type { PackResult } from "./takeRoutingPack.ts";

const PACK = makePack(["a.example.com", "b.example.com", "c.test"].map((domain) => makeRule(domain)));
/**
 * The blank and the capitals show that the search is trimmed and lower-cased. Two of the three
 * rules match it, and offset 1 with limit 1 leaves the second of them.
 */
const QUERY = { search: " EXAMPLE", action: "all", type: "all", offset: 1, limit: 1 };
const REQUEST = { storeId: "s1", protocol: "HTTP", hostname: "shop.example", port: 80, route: "PROXY" } as const;

async function startMonitor() {
  const { shell, registry, windowManager, page } = await startDesktop();
  const fetchPack = vi.fn(async (): Promise<PackResult> => ({ status: 200, pack: PACK, etag: null, source: "remote" }));
  const routing = new TrafficRoutingService({ fetchPack }, { log: () => {} });
  onTestFinished(() => routing.dispose());
  routing.setContext(ACME);
  await routing.refresh();
  const trafficLog = new TrafficLog();
  const coordinator = { getNotificationContext: vi.fn(() => ACME) };
  const getTrafficMonitor = () => windowManager.getTrafficMonitor();
  registerTrafficRoutingIpc(registry, { routing, trafficLog, coordinator, getTrafficMonitor });
  windowManager.openTrafficMonitor();
  // Index 1 is the second window, which is the monitor's.
  const ask = (name: string, ...args: unknown[]) => shell.test.page(1).raw(`browser-traffic-routing:${name}`, args);
  await ask("get");
  const [, toMonitor] = shell.windows.all().map((window) => vi.spyOn(window, "send"));
  return { ask, page, trafficLog, fetchPack, toMonitor, ...coordinator };
}

test("the monitor, and no other window, gets a page of the rules that match", async () => {
  const { ask, page } = await startMonitor();
  const expected = { scope: ACME, version: 1, totalRules: 3, total: 2, offset: 1, rules: [{ value: "b.example.com" }] };
  expect(await ask("rules:get", QUERY)).toMatchObject(expected);
  // Found by its id, s:c.test, since no value contains a colon.
  expect(await ask("rules:get", { ...QUERY, search: "s:c", offset: 0 })).toMatchObject({ total: 1 });
  expect(await ask("rules:get", { ...QUERY, action: "PROXY" })).toMatchObject({ total: 0 });
  await expect(ask("rules:get", { ...QUERY, limit: 101 })).rejects.toThrow();
  for (const name of ["get", "rules:get", "refresh"]) {
    await expect(page.raw(`browser-traffic-routing:${name}`, [QUERY])).rejects.toThrow("Unauthorized traffic routing");
  }
});

test("once the session has changed, nothing of the earlier one is shown", async () => {
  const { ask, trafficLog, fetchPack, getNotificationContext } = await startMonitor();
  trafficLog.start(REQUEST);
  expect(await ask("get")).toMatchObject({ source: "remote", traffic: { proxy: 1 } });
  // The session changes while the refresh is under way. The asker must hear of that change and not
  // "Signed out", so routing.refresh() has to keep the source's error from rejecting it.
  fetchPack.mockImplementationOnce(() => {
    getNotificationContext.mockReturnValue({ ...ACME, revision: 2 });
    return Promise.reject(new Error("Signed out"));
  });
  await expect(ask("refresh")).rejects.toThrow("Traffic routing context changed");
  // The service still has the scope of the earlier revision, which no longer fits the session, so
  // even the traffic counted before is shown as 0.
  expect(await ask("get")).toMatchObject({ scope: null, source: "fallback", version: null, traffic: { proxy: 0 } });
  expect(await ask("rules:get", QUERY)).toMatchObject({ scope: null, totalRules: 0 });
  await expect(ask("refresh")).rejects.toThrow("No active traffic routing context");
});

test("a burst of traffic is one push, and a reset is pushed at once", async () => {
  const { trafficLog, toMonitor } = await startMonitor();
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // The 50 requests share the timer that the first one sets, which fires at 250 ms. The 51st sets
  // another, but clear() pushes at once and cancels it, so the second that follows brings no third
  // push.
  for (let count = 0; count < 50; count++) trafficLog.start(REQUEST);
  vi.advanceTimersByTime(250);
  trafficLog.start(REQUEST);
  trafficLog.clear();
  vi.advanceTimersByTime(1000);
  expect(toMonitor?.mock.calls.map(([, status]) => status)).toMatchObject([
    { sequence: 1, traffic: { proxy: 50 } },
    { sequence: 2, traffic: { proxy: 0 } },
  ]);
});
