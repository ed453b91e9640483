/*
 * Watches the browser's targets until each extension asked for has shown a worker or background
 * page, or until time, the signal, the connection or discovery itself ends the wait. All of these
 * meet in finish, and whatever was not seen by then is reported as unverified, not as an error.
 */
import { checked, z } from "@korvane/protocol";
import type { CdpConnection } from "../connection/CdpConnection.ts";
import { TargetDiscovery } from "../targets/TargetDiscovery.ts";
import { extensionIdOf } from "../targets/targetInfo.ts";

export type ManagedExtensionLoadStatus =
  | { extensionId: string; status: "loaded"; evidence: "service_worker" | "background_page" }
  | { extensionId: string; status: "load_unverified" };

export interface ObserveExtensionsOptions {
  timeoutMs?: number;
  signal?: AbortSignal;
}

const ExtensionIds = z.array(z.string().regex(/^[a-p]{32}$/));

/** Which of the extensions show a sign of life in time. Fails only for an id that is none. */
export async function observeManagedExtensions(
  connection: CdpConnection,
  extensionIds: readonly string[],
  { timeoutMs = 5000, signal }: ObserveExtensionsOptions = {},
): Promise<ManagedExtensionLoadStatus[]> {
  // Without duplicates, as loaded could otherwise never reach the size of what was asked. The
  // result has one entry for each distinct id.
  const asked = new Set(checked(ExtensionIds, extensionIds));
  const loaded = new Map<string, ManagedExtensionLoadStatus>();
  // A signal that is already aborted fires no event, so the wait would last until the timeout.
  if (asked.size > 0 && !signal?.aborted) {
    await new Promise<void>((resolve) => {
      const discovery = new TargetDiscovery(connection, {
        onTarget({ type, url }) {
          if (type !== "service_worker" && type !== "background_page") return;
          const extensionId = extensionIdOf(String(url));
          if (!extensionId || !asked.has(extensionId)) return;
          // A second target of the same extension replaces the entry and doesn't count twice.
          loaded.set(extensionId, { extensionId, status: "loaded", evidence: type });
          if (loaded.size === asked.size) finish();
        },
      });
      const timer = setTimeout(finish, timeoutMs);
      const stopWatchingConnection = connection.onClose(finish);
      signal?.addEventListener("abort", finish);
      discovery.start().catch(finish);

      // May be called again by a late failure of start, when resolving has no further effect.
      function finish() {
        clearTimeout(timer);
        stopWatchingConnection();
        signal?.removeEventListener("abort", finish);
        discovery.stop();
        resolve();
      }
    });
  }
  return [...asked].map((extensionId) => loaded.get(extensionId) ?? { extensionId, status: "load_unverified" });
}
