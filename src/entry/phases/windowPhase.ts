import { registerOpenInApp } from "../../main/app/windows/registerOpenInApp.ts";
import { registerTrafficMonitorIpc } from "../../main/app/windows/registerTrafficMonitorIpc.ts";
import { startWindows } from "../../main/app/windows/startWindows.ts";
import { registerTrafficRoutingIpc } from "../../main/browser-mode/network/routing/registerTrafficRoutingIpc.ts";
import { registerLocalDataIpc } from "../../main/storage/localDataIpc.ts";
import { builtFiles } from "../builtFiles.ts";
import type { MainCore } from "../mainCore.ts";
import type { AgentServices } from "./agentPhase.ts";
import { type AuthServices, deliverDeepLink } from "./authPhase.ts";
import type { InfrastructureServices } from "./infrastructurePhase.ts";

export type WindowServices = Awaited<ReturnType<typeof runWindowPhase>>;

export async function runWindowPhase(core: MainCore, services: InfrastructureServices & AuthServices & AgentServices) {
  const { shell, browserMode, ipcRegistry, writeGate, paths, log } = core;
  registerLocalDataIpc(ipcRegistry, {
    database: services.sqlite,
    korvaneHome: paths.korvaneHome,
    getReadyContext: () => services.auth.getReadyContext(),
    writeGate,
    log,
  });
  browserMode.registerBrowserModeIpc(ipcRegistry, core.language.selectShellLanguage);
  const { windowManager, trayManager } = startWindows(ipcRegistry, {
    shell,
    bridge: builtFiles.bridge("main"),
    database: services.sqlite,
    getLanguage: core.language.selectShellLanguage,
    onCreated(window) {
      // Only on request: `npm start` is also how people try Korvane out, and the tools would cover its window.
      if (!shell.app.isPackaged && process.env.KORVANE_DEVTOOLS === "1") window.openDevTools();
      browserMode.initBrowserMode(window, services.telemetry);
    },
    log,
  });

  registerTrafficMonitorIpc(ipcRegistry, windowManager, { browserMode, browserLog: core.diagnostics.browserLog });
  registerTrafficRoutingIpc(ipcRegistry, {
    routing: browserMode.trafficRoutingService,
    trafficLog: browserMode.trafficLog,
    coordinator: services.auth.coordinator,
    getTrafficMonitor: () => windowManager.getTrafficMonitor(),
  });
  registerOpenInApp(browserMode.browserServer, windowManager, (url) =>
    deliverDeepLink(core, url, { ...services, windowManager }),
  );
  return { windowManager, trayManager };
}
