/*
 * Takes a launch's plugins through at most four lanes and gives back a folder or a coded failure
 * for each. For one plugin, the configuration is checked, its cache path looked up, and the
 * preparation already running for that path joined, or a new one started. Launches therefore share
 * work, while each keeps its own time limits: one for the batch and, nested inside it, one for
 * each plugin. Folders that browsers have loaded are leased here, and installations consult the
 * same leases before they replace anything.
 */
import { check } from "@korvane/protocol";
import { clamp } from "es-toolkit";
import { type InstallOptions, type InstallState, installManagedPlugin } from "./installManagedPlugin.ts";
import { ManagedBrowserPlugin, sharesIdentity } from "./ManagedBrowserPlugin.ts";
import { asPluginError, ManagedPluginError, type ManagedPluginErrorCode } from "./ManagedPluginError.ts";
import { PluginPathLeases } from "./PluginPathLeases.ts";
import { downloadPluginArchive } from "./package/downloadPluginArchive.ts";
import { cacheEntryPath } from "./pluginCache.ts";
import { SharedPreparation } from "./SharedPreparation.ts";
import { startTimeLimit } from "./startTimeLimit.ts";
import { clearStaging } from "./withStagingFolder.ts";

export type ManagedPluginProgress = "pending" | InstallState | "failed" | "timed_out";

export type ManagedPluginPrepareResult = { plugin: ManagedBrowserPlugin } & (
  | { status: "prepared"; path: string }
  | { status: "failed"; code: ManagedPluginErrorCode; message: string }
);

export interface PrepareOptions {
  userDataPath: string;
  launchId: string;
  signal?: AbortSignal;
  onProgress?(plugin: ManagedBrowserPlugin, state: ManagedPluginProgress, code?: ManagedPluginErrorCode): void;
  /**
   * By default 30 s for the batch, 15 s for a plugin and four lanes.
   */
  budgets?: { totalTimeoutMs?: number; itemTimeoutMs?: number; concurrency?: number };
}

export interface ManagedPluginsParts {
  /** The script that unpacks an archive. */
  workerPath: string;
  extraCaPath: string;
  /**
   * Left out, the plugin is fetched over https with the extra root certificate.
   */
  download?: InstallOptions["download"];
}

const MAX_CONCURRENCY = 4;

/** Turns the plugins of a launch into folders that its browser can load. A process has one, for all its launches. */
export class ManagedPlugins {
  /** By the path in the cache. */
  private readonly preparations = new Map<string, SharedPreparation>();
  private readonly leases = new PluginPathLeases();
  /**
   * Shared by the installations that start: the clearing is begun once, and each waits for it
   * before it makes a staging folder that the clearing could take away.
   */
  private leftoversGone: Promise<void> | undefined;

  constructor(private readonly parts: ManagedPluginsParts) {}

  /** A result for each plugin, in their order. Never fails: a store also runs without a plugin. */
  async prepareManagedPlugins(
    plugins: readonly ManagedBrowserPlugin[],
    options: PrepareOptions,
  ): Promise<ManagedPluginPrepareResult[]> {
    const { totalTimeoutMs = 30_000, concurrency = MAX_CONCURRENCY } = options.budgets ?? {};
    // Also aborts when the launch's own signal does, so everything below only has to watch this
    // one.
    const batch = startTimeLimit(totalTimeoutMs, "Managed browser plugin batch preparation timed out", options.signal);
    const results: ManagedPluginPrepareResult[] = [];
    // One iterator for all lanes: whichever is free takes the next plugin, and none is taken
    // twice.
    const waiting = plugins.entries();

    const runLane = async () => {
      for (const [index, plugin] of waiting) {
        tell(options, plugin, "pending");
        try {
          // Once the batch has run out of time, the plugins still waiting fail here at once with
          // its error.
          batch.signal.throwIfAborted();
          if (sharesIdentity(plugins, index)) throw unavailable("Duplicate managed browser plugin identity");
          const path = await this.prepareManagedPlugin(plugin, { ...options, signal: batch.signal });
          results[index] = { plugin, status: "prepared", path };
        } catch (error) {
          const { code, message } = asPluginError(error);
          results[index] = { plugin, status: "failed", code, message };
          tell(options, plugin, code === "BROWSER_PLUGIN_PREPARE_TIMEOUT" ? "timed_out" : "failed", code);
        }
      }
    };
    // Asking for 9 lanes gives 4, and asking for 0 gives 1, without which the batch would return
    // no results.
    await Promise.all(Array.from({ length: clamp(concurrency, 1, MAX_CONCURRENCY) }, runLane));
    batch.lift();
    return results;
  }

  /** Until the returned function is called, none of these folders is replaced. */
  acquirePluginPathLeases(paths: readonly string[]): () => void {
    return this.leases.acquire(paths);
  }

  private async prepareManagedPlugin(plugin: ManagedBrowserPlugin, options: PrepareOptions): Promise<string> {
    if (!check(ManagedBrowserPlugin, plugin).ok) throw unavailable("Invalid managed browser plugin configuration");
    const path = cacheEntryPath(options.userDataPath, plugin);
    const running = this.preparations.get(path);
    // An aborted installation may still be clearing up; joining it would only hand its
    // cancellation to a new launch.
    const preparation = running && !running.isAbandoned ? running : this.startPreparation(plugin, path, options);
    if (preparation.extensionId !== plugin.extensionId) {
      const message = "Conflicting managed browser plugin cache identities";
      throw new ManagedPluginError("BROWSER_PLUGIN_IDENTITY_MISMATCH", message);
    }

    const timeoutMs = options.budgets?.itemTimeoutMs ?? 15_000;
    const limit = startTimeLimit(timeoutMs, "Managed browser plugin preparation timed out", options.signal);
    try {
      await preparation.join(limit.signal, (state) => {
        // This launch has already given up, so a late "ready" mustn't be announced for a plugin
        // that it reports as failed.
        if (limit.signal.aborted) return;
        // A plugin that has been announced as ready doesn't fail any more.
        if (state === "ready") limit.lift();
        tell(options, plugin, state);
      });
      return path;
    } finally {
      limit.lift();
    }
  }

  private startPreparation(plugin: ManagedBrowserPlugin, path: string, { userDataPath, launchId }: PrepareOptions) {
    const { leases, parts } = this;
    const { workerPath, download = (url, signal) => downloadPluginArchive(url, signal, parts) } = parts;
    const preparation = new SharedPreparation(plugin.extensionId, async (signal, report) => {
      // A process that was killed has left its folder behind.
      this.leftoversGone ??= clearStaging(userDataPath);
      await this.leftoversGone;
      await installManagedPlugin(plugin, {
        path,
        userDataPath,
        launchId,
        workerPath,
        download,
        leases,
        signal,
        report,
      });
    });
    this.preparations.set(path, preparation);
    // An abandoned preparation may have been replaced under the same path before it settles, and
    // mustn't remove its successor.
    void preparation.settled.then(() => this.preparations.get(path) === preparation && this.preparations.delete(path));
    return preparation;
  }
}

function tell({ onProgress }: PrepareOptions, ...progress: Parameters<Required<PrepareOptions>["onProgress"]>): void {
  try {
    onProgress?.(...progress);
  } catch {
    // Whoever only watches must not cost a store its plugin.
  }
}

function unavailable(message: string): ManagedPluginError {
  return new ManagedPluginError("BROWSER_PLUGIN_VERSION_UNAVAILABLE", message);
}
