import { createTestShell, type TestShellOptions } from "@korvane/shell/testing";
import type { OneWayChannel, RequestChannel } from "#shared/channels/channelContracts.ts";
import { IpcRegistry } from "./IpcRegistry.ts";

/** A registry on the in-memory shell, and a page that may ask and tell it anything. */
export async function createRegistryWithPage(options: TestShellOptions = {}) {
  const shell = createTestShell({ ...options, bridges: { "bridge.js": () => {} } });
  const window = shell.windows.create({ page: "index.html", bridge: "bridge.js", width: 800, height: 600 });
  await new Promise<void>((loaded) => window.on("finished-loading", loaded));
  const ask = (channel: RequestChannel | OneWayChannel, ...args: unknown[]) => shell.test.page().raw(channel, args);
  return { shell, registry: new IpcRegistry(shell.channels), ask };
}
