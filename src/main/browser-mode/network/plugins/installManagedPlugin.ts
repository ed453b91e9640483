/*
 * Brings one plugin into the cache, or finds it there intact. A missing or damaged entry is built
 * in a staging folder (download, size and digest, signature, unpacking, completion) and moved to
 * its place only when it is whole, so that a failure before the move leaves the cache as it was.
 * Leases are asked before the work and again before the move, and the states reported along the
 * way go to the launches that wait.
 */
import { createHash } from "node:crypto";
import type { ManagedBrowserPlugin } from "./ManagedBrowserPlugin.ts";
import { ManagedPluginError, throwIfCancelled } from "./ManagedPluginError.ts";
import type { PluginPathLeases } from "./PluginPathLeases.ts";
import { extractPluginArchive } from "./package/extractPluginArchive.ts";
import { forEachSlice } from "./package/forEachSlice.ts";
import { addMissingManifestKey } from "./package/pluginManifest.ts";
import { verifyCrx3 } from "./package/verifyCrx3.ts";
import { completeEntry, isCompleteEntry, moveIntoCache, verifyEntry } from "./pluginCache.ts";
import { withStagingFolder } from "./withStagingFolder.ts";

export type InstallState = "cache_hit" | "downloading" | "extracting" | "ready";

export interface InstallOptions {
  /** Of the plugin's entry in the cache. */
  path: string;
  userDataPath: string;
  launchId: string;
  workerPath: string;
  download(url: string, signal: AbortSignal): Promise<Buffer>;
  leases: PluginPathLeases;
  signal: AbortSignal;
  report(state: InstallState): void;
}

/** Afterwards the cache holds the plugin, verified and unpacked. */
export async function installManagedPlugin(plugin: ManagedBrowserPlugin, options: InstallOptions): Promise<void> {
  const { path, leases, signal, report } = options;
  const refuseIfInUse = (message: string) => {
    if (leases.isInUse(path)) throw new ManagedPluginError("BROWSER_PLUGIN_PREPARE_FAILED", message);
  };

  if (await isIntactEntry(path, plugin, leases)) {
    report("cache_hit");
  } else {
    // Asked before the download, which would be wasted on a folder that can't be replaced.
    refuseIfInUse("An active browser is using an unavailable managed plugin cache");
    await withStagingFolder(options, async (folder) => {
      await downloadInto(folder, plugin, options);
      await completeEntry(folder, plugin);
      throwIfCancelled(signal);
      // A browser may have leased the folder during the download and unpacking. Nothing is awaited
      // between this and the start of the move.
      refuseIfInUse("An active browser is using the managed plugin cache");
      await moveIntoCache(folder, path);
    });
  }
  report("ready");
}

/** A damaged entry is as good as none, unless a running browser has loaded it. */
async function isIntactEntry(path: string, plugin: ManagedBrowserPlugin, leases: PluginPathLeases): Promise<boolean> {
  if (!(await isCompleteEntry(path))) return false;
  try {
    await verifyEntry(path, plugin);
    return true;
  } catch (error) {
    // Thrown on instead of returning false, so the launch learns what is wrong with the entry
    // rather than just that it is in use.
    if (leases.isInUse(path)) throw error;
    return false;
  }
}

async function downloadInto(folder: string, plugin: ManagedBrowserPlugin, options: InstallOptions): Promise<void> {
  const { download, workerPath, signal, report } = options;
  const { archiveSha256, archiveSizeBytes } = plugin;
  report("downloading");
  const bytes = await download(plugin.downloadUrl, signal);
  if (archiveSizeBytes && bytes.length !== archiveSizeBytes) throw integrityMismatch();
  // The digest covers the package as delivered, signature header included, so it is taken before
  // anything is parsed. Without a digest the signature has to vouch.
  if (archiveSha256 && (await sha256Of(bytes, signal)) !== archiveSha256) throw integrityMismatch();

  report("extracting");
  const { archive, manifestKey } = await verifyCrx3(bytes, plugin.extensionId, signal);
  // Anybody can copy a public key into a manifest: without signature or digest, nothing vouches for the code.
  if (!manifestKey && !archiveSha256) throw integrityMismatch();
  await extractPluginArchive(archive, folder, { signal, workerPath });
  // Chromium derives an unpacked extension's ID from the manifest's key; without it the ID would
  // come from the folder's path.
  if (manifestKey) await addMissingManifestKey(folder, manifestKey);
}

async function sha256Of(bytes: Buffer, signal: AbortSignal): Promise<string> {
  const hash = createHash("sha256");
  await forEachSlice(bytes, signal, (slice) => hash.update(slice));
  return hash.digest("hex");
}

function integrityMismatch(): ManagedPluginError {
  const message = "Managed browser plugin delivery integrity mismatch";
  return new ManagedPluginError("BROWSER_PLUGIN_IDENTITY_MISMATCH", message);
}
