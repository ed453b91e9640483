import { checked, nonEmptyText, RuntimeTarget, runtimeStoreKey } from "@korvane/protocol";
import { errorMessage } from "#shared/errorMessage.ts";
import { pathOf } from "../app/files/pathOf.ts";
import type { IpcRegistry } from "../app/IpcRegistry.ts";
import type { BrowserManagement } from "./network/management/createBrowserManagement.ts";
import type { BrowserServer } from "./network/server/BrowserServer.ts";
import { runBrowserTool } from "./runtime/agent-tools/runBrowserTool.ts";
import type { BrowserModeManager } from "./runtime/BrowserModeManager.ts";

export interface BrowserModeIpcParts {
  manager: BrowserModeManager;
  browserServer: Pick<BrowserServer, "setUiLocale">;
  loadManagement(): Promise<BrowserManagement>;
  openFile(path: string): Promise<string>;
}

const text = (given: unknown) => checked(nonEmptyText, given);
const target = (given: unknown) => checked(RuntimeTarget, given);

/** The channels whose names begin with "browser-mode:". */
export function registerBrowserModeIpc(registry: IpcRegistry, parts: BrowserModeIpcParts): void {
  const { manager, browserServer, loadManagement, openFile } = parts;
  const kernel = async () => (await manager.native.load()).kernelManager;
  registry
    .handle("browser-mode:kernel:info", async () => (await kernel()).getInfo())
    .handle("browser-mode:kernel:clear", async () => (await kernel()).clearKernel())
    .handle("browser-mode:snapshot", () => manager.getSnapshot())
    .handle("browser-mode:stores:list", async () => (await loadManagement()).fetchStoresList())
    .handle("browser-mode:runtime:open", (_sender, given) => manager.openRuntime(target(given), "manual_click"))
    .handle("browser-mode:runtime:close", (_sender, given) => manager.closeRuntime(target(given), "user_request"))
    .handle("browser-mode:runtime:focus", (_sender, key) => manager.focusRuntime(text(key)))
    .handle("browser-mode:tool:run", (_sender, given, tool, params) =>
      runBrowserTool(manager, { target: target(given), tool: text(tool), params: params ?? {} }),
    )
    .handle("browser-mode:pages:list", (_sender, given) => manager.pages.listLivePages(runtimeStoreKey(target(given))))
    .handle("browser-mode:open-path", (_sender, path) => openFile(pathOf(path)).catch(errorMessage))
    .handle("browser-mode:env:clear-profile", (_sender, key) =>
      manager.profiles.clearProfile(key === undefined || key === null ? undefined : text(key)),
    )
    .handle("browser-mode:env:clear-all-profile", (_sender, storeId, envId) =>
      manager.profiles.clearAllProfile(text(storeId), text(envId)),
    )
    .handle("browser-mode:cookie:decision", (_sender, storeId, decision) =>
      manager.stores.loaded?.cookieDecisions.resolve(text(storeId), decision === "cancel" ? "cancel" : "continue"),
    )
    .handle("browser-mode:ui-locale:set", (_sender, locale) => browserServer.setUiLocale(String(locale)));
}
