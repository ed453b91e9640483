/*
 * Assembles a desktop from the real window, tray and IPC code over a test shell and an in-memory
 * database, and hands a test one flat object to drive it with. The machine (shell, database,
 * paths, log) is built first, `prepare` may then alter it, and only after that do windows and
 * system channels start on it. The same machine is spread into the result, so a test sees the very
 * shell, database and log that the running code uses. By the time `startDesktop` resolves, the
 * page has had one call answered through its bridge.
 */
import type { AppWindow, Platform } from "@korvane/shell";
import { createTestShell } from "@korvane/shell/testing";
import { onTestFinished, vi } from "vitest";
import type { InboxNotificationContext } from "#shared/auth/sessionRecords.ts";
import type { OneWayChannel, RequestChannel } from "#shared/channels/channelContracts.ts";
import { ListenerSet } from "#shared/ListenerSet.ts";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { createDesktopApi } from "../../../bridge/desktopApis.ts";
import { mainChannels } from "../../../bridge/mainChannels.ts";
import { createSystemApis } from "../../../bridge/systemApis.ts";
import startTrayHoverBridge from "../../../bridge/trayHover.entry.ts";
import { openMainDatabase } from "../../storage/mainDatabase.ts";
import { PhaseGate } from "../bootstrap/PhaseGate.ts";
import { IpcRegistry } from "../IpcRegistry.ts";
import { registerSystemIpc } from "../system/registerSystemIpc.ts";
import { ShellLanguage } from "../system/ShellLanguage.ts";
import { temporaryFolder } from "../temporaryFolder.fixture.ts";
import { resolveUserDataPaths } from "../userDataPaths.ts";
import { startWindows } from "./startWindows.ts";

export const ACME: InboxNotificationContext = { accountId: "a1", companyId: "c1", revision: 1 };

export type Desktop = Awaited<ReturnType<typeof startDesktop>>;

interface DesktopOptions {
  platform?: Platform;
  isPackaged?: boolean;
  /**
   * A new temporary folder when left out. Passing the same folder twice carries over the files of
   * a profile, but not the database, which is in memory.
   */
  userData?: string;
  /** Runs before anything has started: the place to take the tray away or to put files into the profile. */
  prepare?(machine: ReturnType<typeof createMachine>): unknown;
  /** The test then opens or fails `infrastructure` itself. */
  holdInfrastructure?: boolean;
  /** The session then fails to start, with this error. */
  authFailure?: Error;
}

/** Windows, tray and system channels on the in-memory shell, with Ann signed in at Acme. */
export async function startDesktop(options: DesktopOptions = {}) {
  const machine = createMachine(options);
  const { shell, database, log } = machine;
  const { authFailure } = options;
  // Has to finish before `startWindows`, which starts on the tray at once: a tray taken away or an
  // icon path changed later would come too late.
  await options.prepare?.(machine);

  const registry = new IpcRegistry(shell.channels);
  const language = new ShellLanguage(() => shell.app.systemLocale());
  const { coordinator, switchContext } = createSession();
  const infrastructure = new PhaseGate<void>();
  const onCreated = vi.fn<(window: AppWindow) => void>();
  // Handed on detached from `language`, so `selectShellLanguage` must work without its `this`.
  const getLanguage = language.selectShellLanguage;
  const managers = startWindows(registry, { shell, database, log, bridge: "main.js", getLanguage, onCreated });
  registerSystemIpc(registry, {
    ...machine,
    language,
    trayHoverBridge: "trayHover.js",
    getAppIdentity: () => ({ deviceId: "d", deviceName: "n", appVersion: "1", arch: "x64" }),
    whenInfrastructureReady: infrastructure.wait(),
    whenAuthReady: authFailure ? Promise.reject(authFailure) : Promise.resolve({ auth: { coordinator } }),
    whenWindowReady: Promise.resolve(managers),
  });
  // The system channels already hold the gate's promise. With `holdInfrastructure` it stays
  // pending until the test uses the returned `infrastructure`.
  if (!options.holdInfrastructure) infrastructure.open();
  // Tells the window manager that a quit is under way, so that the close which follows isn't
  // turned into hiding or into a question.
  shell.app.on("before-quit", () => managers.windowManager.allowCloseForQuit());

  const page = shell.test.page();
  // The locale itself is dropped. The round trip shows that the page is up and the main process
  // answers before the test goes on.
  await page.call("systemAPI.getLocale");
  return {
    ...machine,
    ...managers,
    registry,
    infrastructure,
    onCreated,
    switchContext,
    page,
    window: managers.windowManager.ensureMain(),
    // Sends on a raw channel and so skips the APIs that the bridge exposes; `inbox` goes through
    // `systemAPI` instead.
    ask: (channel: RequestChannel | OneWayChannel, ...args: unknown[]) => page.raw(channel, args),
    inbox: (member: string, ...args: unknown[]) => page.call(`systemAPI.inboxNotifications.${member}`, ...args),
    // Keeps the records of one kind, in their order, and strips them to their data:
    // `recorded("dialog")` gives the options of the dialogs shown.
    recorded: async (kind: string) =>
      (await shell.test.recorded()).filter((record) => record.kind === kind).map(({ data }) => data),
    logged: () => log.lines.map(({ message }) => message),
  };
}

function createMachine({ platform, isPackaged, userData = temporaryFolder() }: DesktopOptions) {
  // The keys under `bridges` must equal the script names that `startDesktop` passes on, "main.js"
  // for the windows and "trayHover.js" for the tray.
  const shell = createTestShell({
    platform,
    isPackaged,
    userData,
    bridges: {
      "trayHover.js": startTrayHoverBridge,
      "main.js": (bridge) => {
        const channels = mainChannels(bridge);
        bridge.expose("desktopAPI", createDesktopApi(channels, bridge));
        bridge.expose("systemAPI", createSystemApis(channels).systemAPI);
      },
    },
  });
  const database = openMainDatabase(":memory:");
  // Binds the database's life to the running test, so `startDesktop` has to be called from inside
  // a test.
  onTestFinished(() => void database.close());
  return { shell, database, paths: resolveUserDataPaths(userData), log: createRecordingLogger() };
}

/**
 * As much of a session as the system channels are given here: the current context, and word of its
 * changes.
 */
function createSession() {
  const listeners = new ListenerSet<[InboxNotificationContext | null]>();
  let context: InboxNotificationContext | null = ACME;
  return {
    coordinator: { getNotificationContext: () => context, onNotificationContextChanged: listeners.add.bind(listeners) },
    switchContext(next: InboxNotificationContext | null) {
      // Set before the listeners are told, so that one which calls `getNotificationContext` in
      // response already reads the new context.
      context = next;
      listeners.emit(next);
    },
  };
}
