import type { PluginRun, PluginRunResult } from "#shared/browser-mode/PluginRun.ts";
import type { LaunchPlugins } from "../../network/management/launchPlugins.ts";
import type { OpenStore } from "./OpenStore.ts";
import type { StoreOwner } from "./StoreParts.ts";

type Progress = Pick<PluginRunResult, "status" | "code">;

/** How the plugins of each store's latest launch fare. Only those of the current company are shown. */
export class PluginRuns {
  private readonly runs = new Map<string, PluginRun>();

  constructor(private readonly owner: Pick<StoreOwner, "broadcast" | "getAppContext">) {}

  list(): PluginRun[] {
    return [...this.runs.keys()].flatMap((storeId) => this.get(storeId) ?? []);
  }

  get(storeId: string): PluginRun | undefined {
    const run = this.runs.get(storeId);
    return run?.companyId === this.owner.getAppContext()?.companyId ? run : undefined;
  }

  begin({ storeId, scope: { companyId, launchId }, lifecycle }: OpenStore, plugins: LaunchPlugins): void {
    const unreadable = plugins.pluginConfigurationFailures.map((failure) => ({
      ...failure,
      status: "failed" as const,
    }));
    const pending = plugins.resolvedPlugins.map(({ pluginId, displayName, version, extensionId }, position) => {
      const inputIndex = plugins.pluginInputIndices[pluginId] ?? position;
      return { inputIndex, pluginId, displayName, version, extensionId, status: "pending" as const };
    });
    const results = [...unreadable, ...pending].sort((a, b) => a.inputIndex - b.inputIndex);
    const target = { kind: "store", storeId } as const;
    this.publish({ target, companyId, launchId, startedAt: lifecycle.requestedAt, completed: false, results });
  }

  update(storeId: string, pluginId: string, { status, code }: Progress): void {
    const run = this.runs.get(storeId);
    if (!run) return;
    const results = run.results.map((result) => (result.pluginId === pluginId ? { ...result, status, code } : result));
    this.publish({ ...run, results });
  }

  /** Takes the extensions that the browser has shown to be loaded. */
  complete(storeId: string, loadedIds: readonly string[]): void {
    const run = this.runs.get(storeId);
    if (!run) return;
    const results = run.results.map((result): PluginRunResult => {
      if (result.status !== "load_requested") return result;
      if (loadedIds.some((id) => id === result.extensionId)) return { ...result, status: "loaded" };
      return { ...result, status: "load_unverified", code: "BROWSER_PLUGIN_LOAD_UNVERIFIED" };
    });
    this.publish({ ...run, results, completed: true });
  }

  clear(): void {
    this.runs.clear();
  }

  private publish(run: PluginRun): void {
    const { target } = run;
    this.runs.set(target.storeId, run);
    if (this.get(target.storeId)) this.owner.broadcast({ type: "runtime:plugins", target, run });
  }
}
