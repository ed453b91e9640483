/*
 * Checks the windows that serve browser mode against a desktop started by the fixture. One half
 * opens the traffic monitor through its IPC channels and spies on what each window is sent. The
 * other half calls the handlers that the extension's requests would reach, and looks at the links
 * opened or at what the main window's page has heard.
 */
import { expect, test, vi } from "vitest";
import { MainNetworkLog } from "../../browser-mode/network/request-log/MainNetworkLog.ts";
import type { BrowserServerHandlers } from "../../browser-mode/network/server/Registrations.ts";
import { TrafficLog } from "../../browser-mode/network/traffic-log/TrafficLog.ts";
import { BrowserConsoleLog } from "../../telemetry/log/BrowserConsoleLog.ts";
import { startDesktop } from "./desktop.fixture.ts";
import { registerOpenInApp } from "./registerOpenInApp.ts";
import { registerTrafficMonitorIpc } from "./registerTrafficMonitorIpc.ts";

async function startMonitor(isPackaged: boolean) {
  const desktop = await startDesktop({ isPackaged });
  const traffic = new TrafficLog();
  const browserMode = { trafficLog: traffic, mainNetworkLog: new MainNetworkLog(), subscribeEvents: () => () => {} };
  const browserLog = new BrowserConsoleLog(() => {});
  registerTrafficMonitorIpc(desktop.registry, desktop.windowManager, { browserMode, browserLog });
  return { ...desktop, traffic, browserLog };
}

test("there is one traffic monitor, and only it hears new entries", async () => {
  const { ask, shell, window, windowManager, traffic, browserLog } = await startMonitor(false);
  browserLog.logBrowserMode("log", "before");
  expect([await ask("browser-traffic-monitor:open"), await ask("browser-traffic-monitor:open")]).toEqual([true, true]);
  // The spies are set after both requests to open, so an empty rest shows that the second made no
  // further window. The entry logged as "before" precedes them and can't appear among the calls.
  const [toMain, toMonitor, ...others] = shell.windows.all().map((each) => vi.spyOn(each, "send"));
  expect([others, windowManager.getTrafficMonitor()?.url()]).toEqual([[], `${window.url()}?browserTrafficMonitor=1`]);

  const entry = traffic.start({ storeId: "s1", protocol: "HTTP", hostname: "shop.example", port: 80, route: "PROXY" });
  browserLog.logBrowserMode("warn", "after");
  // Closing the monitor ends the sending but not the recording: "closed" reaches no window, yet
  // the console log holds three entries at the end.
  await shell.test.page(1).close();
  browserLog.logBrowserMode("log", "closed");

  expect(toMain).not.toHaveBeenCalled();
  expect(toMonitor?.mock.calls).toMatchObject([
    ["browser-traffic-log:entry", entry],
    ["browser-console-log:entry", { message: "after" }],
  ]);
  expect(await ask("browser-traffic-log:get")).toEqual({ entries: [entry] });
  expect(await ask("browser-console-log:get")).toHaveLength(3);
});

test("a packaged build has no traffic monitor", async () => {
  const { ask, shell } = await startMonitor(true);
  expect([await ask("browser-traffic-monitor:open"), shell.windows.all().length]).toEqual([false, 1]);
});

async function startOpenInApp() {
  const desktop = await startDesktop();
  const handlers: Partial<BrowserServerHandlers> = {};
  const links: string[] = [];
  // Stands in for the server by copying the registered handlers into an object, so that a test can
  // call them directly.
  const server = { register: (given: typeof handlers) => void Object.assign(handlers, given) };
  registerOpenInApp(server, desktop.windowManager, async (link) => void links.push(link));
  return { ...desktop, handlers, links };
}

// The rows fix which field wins. A session id beats newSession, a replay needs a session id and
// otherwise gives way to newSession, and a tool call id alone opens nothing and answers false. Ids
// and titles must be encoded, as the ampersand and the space show.
test.each([
  [{ sessionId: "a&b", newSession: true }, ["korvane://conversation?sessionId=a%26b"]],
  [
    { sessionId: "s", openToolReplay: true, sessionTitle: "Q3 ads" },
    ["korvane://agent-tools-replay?sessionId=s&sessionTitle=Q3+ads"],
  ],
  [{ newSession: true, openToolReplay: true }, ["korvane://new-session"]],
  [{ toolCallId: "t" }, []],
])("the extension's %j opens %j", async (request, expected) => {
  const { handlers, links } = await startOpenInApp();
  const opened = await handlers.openInKorvane?.(request);
  expect([opened, links]).toEqual([expected.length > 0, expected]);
});

test("a file or a plan from the extension brings the window back", async () => {
  const { handlers, page, window } = await startOpenInApp();
  const heard = () => Promise.all([page.heard("desktopAPI.onFilePreviewOpen"), page.heard("desktopAPI.onPlanOpen")]);
  await heard();
  // The window manager prevents this close because the application isn't quitting, so the same
  // page lives on to hear both events.
  await page.close();
  await handlers.openFilePreview?.("/tmp/a.csv");
  await handlers.openPlan?.({ sessionId: "s", sourceMessageId: "m", planTitle: "Plan" });
  // The plan's planTitle arrives at the page as title.
  expect(await heard()).toEqual([["/tmp/a.csv"], [{ sessionId: "s", sourceMessageId: "m", title: "Plan" }]]);
  expect(window.isVisible()).toBe(true);
});
