import { isDamage } from "@korvane/db";
import { isEqual } from "es-toolkit";
import type { InboxNotificationContext } from "#shared/auth/sessionRecords.ts";
import type { IpcRegistry } from "../app/IpcRegistry.ts";
import type { BrowserMode } from "../browser-mode/browserMode.ts";
import { type AuthRuntime, type AuthRuntimeParts, buildAuthRuntime } from "./buildAuthRuntime.ts";
import { type AuthIpcParts, registerAuthIpc } from "./registerAuthIpc.ts";

interface Traffic {
  trafficLog: Pick<BrowserMode["trafficLog"], "clear">;
  trafficRoutingService: Pick<BrowserMode["trafficRoutingService"], "setContext" | "dispose">;
}

export type SessionParts = AuthRuntimeParts & AuthIpcParts & { ipcRegistry: IpcRegistry; browserMode: Traffic };

/** Builds the session, opens its channels and restores who was signed in. A failed restore starts signed out. */
export async function startSession(parts: SessionParts): Promise<AuthRuntime> {
  const { ipcRegistry, browserMode } = parts;
  const auth = buildAuthRuntime(parts);
  const routeTraffic = createTrafficFollower(browserMode);
  ipcRegistry
    .addCleanup(auth.coordinator.onNotificationContextChanged(routeTraffic))
    .addCleanup(() => browserMode.trafficRoutingService.dispose())
    .addCleanup(() => browserMode.trafficLog.clear());
  registerAuthIpc(ipcRegistry, auth, parts);

  try {
    await auth.coordinator.restore();
  } catch (error) {
    // No sign-in could be stored there either, and the start's own failure tells what to do.
    if (isDamage(error)) throw error;
    parts.diagnostics.log.error("[bootstrap:auth] session restore failed (continuing):", error);
  }
  routeTraffic(auth.coordinator.getNotificationContext());
  return auth;
}

/** What was logged of the stores' traffic must not be seen from another account or company. */
function createTrafficFollower({ trafficLog, trafficRoutingService }: Traffic) {
  let scope: InboxNotificationContext | null = null;
  return (context: InboxNotificationContext | null): void => {
    if (!isEqual(scope, context)) trafficLog.clear();
    scope = context;
    trafficRoutingService.setContext(context);
  };
}
