/*
 * Builds the parts of the shell and ties them together, mostly by callbacks, since several need
 * one another before all exist. For a steerable app, variables of the environment can put a
 * scripted desktop in place of the system's, name a visitor for links and add browser flags.
 * Winning the lock starts the windows and then connects the test, if there is one.
 */
import { dirname, join } from "node:path";
import type { Shell, ShellConfig } from "./api/shell.ts";
import { childEnvironment } from "./app/environment.ts";
import { isSteerable } from "./app/isSteerable.ts";
import { readManifest, SystemApp } from "./app/SystemApp.ts";
import { ChromiumWindows } from "./chromium/ChromiumWindows.ts";
import { chromiumVersion } from "./chromium/chromiumVersion.ts";
import { findChromium } from "./chromium/findChromium.ts";
import { obeyTest } from "./control/obeyTest.ts";
import { createImages } from "./desktop/createImages.ts";
import { Programs } from "./desktop/Programs.ts";
import { postLink } from "./desktop/postLink.ts";
import { systemDesktop } from "./desktop/systemDesktop.ts";
import { unknownScreen } from "./desktop/unknownScreen.ts";
import { ChannelTable } from "./messaging/ChannelTable.ts";
import { PreviewServer } from "./previews/PreviewServer.ts";
import { forkChild } from "./processes/forkChild.ts";
import { HelperTable } from "./processes/HelperTable.ts";
import { FolderScript } from "./scripted/FolderScript.ts";
import { fileKeyring } from "./scripted/fileKeyring.ts";
import { liveControl } from "./scripted/liveControl.ts";
import { ScriptedDesktop } from "./scripted/ScriptedDesktop.ts";

/** Makes the process's one shell. Nothing is started before the lock is won or a member is used. */
export function createShell(config: ShellConfig): Shell {
  const { platform } = process;
  const env = childEnvironment(process.env);
  const manifest = readManifest(config.appPath);
  // For an app that can't be steered, everything read from here is undefined: it gets no script,
  // no link visitor and no extra browser flags.
  const testEnv = isSteerable(manifest) ? env : {};
  const { SHELL_CONTROL: controlSocket, KORVANE_OPEN_EXTERNAL: linkVisitor } = testEnv;
  // The script's folder is the one that holds the socket: /tmp/run/socket gives /tmp/run.
  const script = controlSocket ? new FolderScript(dirname(controlSocket)) : undefined;
  const programs = new Programs(env);
  const channels = new ChannelTable();
  // `windows` is declared further down, so its folder may only be asked for later. Reading it
  // right here would throw.
  const previews = new PreviewServer(warn, () => join(windows.profileDir, "loopback-server"));

  const app: SystemApp = new SystemApp({
    config,
    manifest,
    env,
    programs,
    script,
    log: warn,
    toolkit: {
      requireInstalled: () => findChromium(env),
      start: onLockWon,
      windows: () => windows.all(),
      focusLastUsed: () => windows.lastUsed()?.focus(),
      version: () => chromiumVersion(env),
      close: () => windows.close(),
    },
  });
  // Made whenever there is a script, even if the system's desktop is chosen on the next line,
  // because the test's control needs it either way.
  const controlled = script && new ScriptedDesktop(script, fileKeyring(app.path("home")));
  // With "system", the test still steers the process, but dialogs, trays and links go to the real
  // desktop.
  const scripted = env.SHELL_DESKTOP === "system" ? undefined : controlled;
  const desktop = scripted ?? systemDesktop(programs, config, warn, (missing) => app.emit("software-missing", missing));
  const processes = new HelperTable(app, forkChild);
  const loadError = script && (() => script.state().loadError);
  const windows = new ChromiumWindows({
    config,
    platform,
    env,
    app,
    channels,
    previews,
    openExternal,
    warn,
    loadError,
    browserFlags: testEnv.SHELL_BROWSER_FLAGS?.split(" "),
  });
  app.watchProcess();
  // An app that opens a window without having taken the lock is connected here.
  app.on("window-created", connectToTest);

  function onLockWon(): void {
    windows.start();
    connectToTest();
  }

  /** A watchdog or a second launch takes no lock and opens no window, so the test never mistakes it for the main one. */
  function connectToTest(): void {
    // Without this, every further window would open another connection to the test.
    app.off("window-created", connectToTest);
    if (!controlSocket || !controlled) return;
    obeyTest(controlSocket, liveControl({ app, desktop: controlled, channels, processes, windows }), windows);
  }

  async function openExternal(url: string, isAwaited?: () => boolean): Promise<void> {
    // A scripted desktop is told of the link even when a visitor gets it as well. The system's
    // opener is called only without a visitor, so a test with the real desktop opens no browser
    // for it.
    if (scripted || !linkVisitor) await desktop.opener.openExternal(url, isAwaited);
    // Without a visitor, `link` stays falsy and nothing comes back to the app.
    const link = linkVisitor && (await postLink(linkVisitor, url));
    // As from a real browser, the link comes back only after the caller has learnt that it was opened.
    if (link) setImmediate(() => app.emit("second-instance", [app.path("exe"), app.path("app"), link]));
  }

  const { openPath, showItemInFolder } = desktop.opener;
  return {
    platform,
    app,
    windows,
    channels,
    processes,
    previews,
    trays: desktop.trays,
    dialogs: desktop.dialogs,
    notifications: desktop.notifications,
    desktop: { openExternal, openPath, showItemInFolder, copyImage: (path) => windows.copyImage(path) },
    images: createImages(programs),
    screen: unknownScreen,
    power: desktop.power,
    secureStorage: desktop.secureStorage,
    windowsOnly: null,
    macOnly: null,
  };
}

function warn(message: string): void {
  console.warn(`[shell] ${message}`);
}
