/*
 * Registers the handlers for locale, app identity and keep-awake, and then the inbox's through
 * `registerInboxNotificationIpc`. Locale and identity are answered straight from the shell and the
 * parts. Both keep-awake handlers await one promise, made once here, so they share a single
 * controller and a single start-up failure.
 */
import { checked, z } from "@korvane/protocol";
import type { Shell } from "@korvane/shell";
import type { AppIdentity } from "#shared/AppIdentity.ts";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import type { IpcRegistry } from "../IpcRegistry.ts";
import type { UserDataPaths } from "../userDataPaths.ts";
import { createKeepAwakeController } from "./createKeepAwakeController.ts";
import { type InboxIpcParts, registerInboxNotificationIpc } from "./registerInboxNotificationIpc.ts";
import { startUntilQuit } from "./startUntilQuit.ts";

export interface SystemIpcParts extends InboxIpcParts {
  shell: Shell;
  paths: Pick<UserDataPaths, "keepAwakePath" | "notificationPreferencesPath">;
  getAppIdentity(): AppIdentity;
  whenInfrastructureReady: Promise<unknown>;
  log: Logger;
}

/** Called before any phase has run: each handler waits for what it needs, and fails with the gate that fails. */
export function registerSystemIpc(registry: IpcRegistry, parts: SystemIpcParts): void {
  const { shell, paths, log } = parts;
  const keepAwake = startUntilQuit(shell.app, log, {
    gate: parts.whenInfrastructureReady,
    // Runs once the gate opens, and not at all after a quit; the promise then rejects, and so do
    // both keep-awake requests.
    start: () => createKeepAwakeController(paths.keepAwakePath, shell.power, log),
    startFailure: "[keep-awake] initialization failed",
    disposeFailure: "[keep-awake] failed to release blocker",
  });

  registry
    .handle(IpcChannels.SYSTEM_GET_LOCALE, () => shell.app.systemLocale())
    .handle(IpcChannels.SYSTEM_GET_APP_IDENTITY, () => parts.getAppIdentity())
    .handle(IpcChannels.SYSTEM_KEEP_AWAKE_GET_ENABLED, async () => (await keepAwake).getEnabled())
    .handle(IpcChannels.SYSTEM_KEEP_AWAKE_SET_ENABLED, async (_sender, given) => {
      // Checked before the wait, so a value that is no boolean is refused at once, even while the
      // gate is still closed.
      const enabled = checked(z.boolean(), given);
      return (await keepAwake).setEnabled(enabled);
    });
  registerInboxNotificationIpc(registry, parts);
}
