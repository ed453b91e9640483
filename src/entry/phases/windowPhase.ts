import type { AppWindow } from "@korvane/shell";
import { registerLocalDataIpc } from "../../main/storage/localDataIpc.ts";
import { builtFiles } from "../builtFiles.ts";
import type { MainCore } from "../mainCore.ts";
import type { AgentServices } from "./agentPhase.ts";
import type { AuthServices } from "./authPhase.ts";
import type { InfrastructureServices } from "./infrastructurePhase.ts";

export type WindowServices = Awaited<ReturnType<typeof runWindowPhase>>;

export async function runWindowPhase(core: MainCore, services: InfrastructureServices & AuthServices & AgentServices) {
  const { ipcRegistry, writeGate, paths, log } = core;
  registerLocalDataIpc(ipcRegistry, {
    database: services.sqlite,
    korvaneHome: paths.korvaneHome,
    getReadyContext: () => services.auth.getReadyContext(),
    writeGate,
    log,
  });
  const windowManager = createPlainWindowManager(core);
  windowManager.ensureMain();
  return { windowManager };
}

/** Holds the place of the window manager and the tray, which aren't connected yet: one plain window. */
function createPlainWindowManager({ shell, browserMode }: MainCore) {
  let main: AppWindow | null = null;
  const getMain = () => (main?.isDestroyed() ? null : main);
  function open(): AppWindow {
    main = shell.windows.create({ page: "index.html", bridge: builtFiles.bridge("main"), width: 960, height: 700 });
    void browserMode.initBrowserMode(main);
    return main;
  }
  return { getMain, ensureMain: () => getMain() ?? open(), allowCloseForQuit: () => {} };
}
