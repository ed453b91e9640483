import { createHash, randomUUID } from "node:crypto";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { BridgeScript } from "../api/bridge.ts";
import type { Control } from "../api/control.ts";
import type { Platform } from "../api/platform.ts";
import type { Shell } from "../api/shell.ts";
import { createImages } from "../desktop/createImages.ts";
import { Programs } from "../desktop/Programs.ts";
import { unknownScreen } from "../desktop/unknownScreen.ts";
import { ChannelTable } from "../messaging/ChannelTable.ts";
import { PreviewServer } from "../previews/PreviewServer.ts";
import { HelperTable } from "../processes/HelperTable.ts";
import { scriptControl } from "../scripted/DesktopScript.ts";
import { liveControl } from "../scripted/liveControl.ts";
import { ScriptedDesktop } from "../scripted/ScriptedDesktop.ts";
import { settled } from "./memory/later.ts";
import { MemoryApp } from "./memory/MemoryApp.ts";
import { MemoryScript } from "./memory/MemoryScript.ts";
import { MemoryWindows } from "./memory/MemoryWindows.ts";
import { memoryPage } from "./memory/memoryPage.ts";
import { type HelperScripts, playedChildren } from "./memory/playedChildren.ts";
import { recordingMacOnly, recordingWindowsOnly } from "./memory/recordingPlatforms.ts";

export interface TestShellOptions {
  /** "linux" by default. With "win32" or "darwin" the platform's object exists and records. */
  platform?: Platform;
  /** The shell only names folders and never makes one. */
  userData?: string;
  /** By default inside `userData`, so that removing that removes everything. Shells of one home share a keyring. */
  home?: string;
  isPackaged?: boolean;
  /** By `WindowOptions.bridge`, or by its file name. */
  bridges?: Record<string, BridgeScript>;
  /** By service name; each runs as the child. */
  helpers?: HelperScripts;
}

export interface TestShell extends Shell {
  test: Control;
  /** Null until a quit has gone through or `app.exit` was called, which throws a `TestShellExit`. */
  exitCode(): number | null;
}

/** A shell without browser, processes or desktop. Messages are copied and arrive later, in order, as in the real one. */
export function createTestShell(options: TestShellOptions = {}): TestShell {
  const { platform = "linux", userData, isPackaged = false, bridges = {}, helpers = {} } = options;
  const home = options.home ?? (userData ? join(userData, ".home") : join(tmpdir(), `test-home-${randomUUID()}`));
  const script = new MemoryScript();
  const desktop = new ScriptedDesktop(script, async () => createHash("sha256").update(home).digest());
  const channels = new ChannelTable();
  const app: MemoryApp = new MemoryApp({ home, userData, isPackaged, script, windows: () => windows });
  const windows = new MemoryWindows({ app, platform, channels, script, bridges });
  const processes = new HelperTable(app, playedChildren(helpers));
  const images = createImages(new Programs(process.env));
  const macOnly = platform === "darwin" ? recordingMacOnly(script, app) : null;
  const live = liveControl({ app, desktop, channels, processes, windows, updater: macOnly?.updater });
  const scripted = scriptControl(script);

  return {
    platform,
    app,
    windows,
    channels,
    processes,
    images,
    trays: desktop.trays,
    dialogs: desktop.dialogs,
    notifications: desktop.notifications,
    desktop: { ...desktop.opener, copyImage: async (path) => !images.fromFile(path).isEmpty() },
    screen: { ...unknownScreen },
    power: desktop.power,
    secureStorage: desktop.secureStorage,
    previews: new PreviewServer(console.error),
    windowsOnly: platform === "win32" ? recordingWindowsOnly(script) : null,
    macOnly,
    exitCode: () => app.exitCode,
    test: {
      ...scripted,
      recorded: () => settled().then(scripted.recorded),
      tray: () => settled().then(live.tray),
      emit: (...args) => live.emit(...args).then(settled),
      clickTray: (label) => live.clickTray(label).then(settled),
      notification: (index, event) => live.notification(index, event).then(settled),
      exitHelper: (serviceName, code) => live.exitHelper(serviceName, code).then(settled),
      loseNext: live.loseNext,
      page: (index = 0) => memoryPage({ app, channels, windows }, index),
    },
  };
}
