import { claimDownloadDir, resolveManagedPluginsDir, resolveStoreProfileDir } from "../profile/browserFolders.ts";
import { resolveManagedExtensionDirs } from "../profile/resolveManagedExtensionDirs.ts";
import { type Cookie, cookieSyncDomainOf } from "./cookies/cookieDomain.ts";
import { restoreStoreCookies } from "./cookies/restoreStoreCookies.ts";
import { navigateStoreToSecurityCheck } from "./hooks/navigateStoreToSecurityCheck.ts";
import { beginAttempt, type LaunchAttempt } from "./LaunchAttempt.ts";
import { LaunchGivenUpError } from "./LaunchGivenUpError.ts";
import { type StoreAppearance, storeLaunchFlags } from "./launchFlags.ts";
import type { NativeRuntime } from "./NativeRuntime.ts";
import type { RuntimePlan } from "./NativeRuntimes.ts";
import { BOOTSTRAP_PAGE_URL } from "./startUrls.ts";

export interface NativeStoreLaunchOptions extends StoreAppearance {
  lifecycleId: string;
  storeId: string;
  companyId: string;
  /** These two name the download folder. */
  companyName?: string;
  runtimePageContext?: { env: { name?: string } };
  /** Says which cookies are the store's. Without it none are restored, and there are no snapshots. */
  loginUrl?: string | null;
  /** Given the profile's cookies of that domain, says what takes their place. Without an answer they stay. */
  chooseCookies?(own: Cookie[]): readonly Cookie[] | undefined;
  managedPluginPaths?: readonly string[];
  isBehind?: boolean;
  /** False once the caller has given the launch up. */
  isLaunchCurrent?(): boolean;
}

export interface NativeStoreLaunch {
  exitIp: string | null;
}

/** One attempt. When it fails, the process that it started has been closed. */
export async function attemptStoreLaunch(
  launch: NativeStoreLaunchOptions,
  onCookiesSnapshot: (cookies: Cookie[]) => void,
  attempt: LaunchAttempt,
): Promise<NativeStoreLaunch> {
  const { runtimes, log } = attempt;
  const exitIp = launch.exitIp?.trim() || null;
  const plan = await planStore({ ...launch, exitIp }, attempt);
  const runtime = await runtimes.start(plan);

  function assertWanted(): void {
    runtimes.assertLaunchCurrent(plan);
    if (runtime.wasClosedOnPurpose()) throw new LaunchGivenUpError("LAUNCH_OVERTAKEN");
  }
  /** A step that fails because the store was closed under it isn't a failure to try again. */
  const step = <Result>(work: Promise<Result>) => work.finally(assertWanted);

  try {
    await step(runtime.connection.startMonitor());
    const browser = await step(runtime.connection.getBrowser());
    await step(navigateStoreToSecurityCheck(browser, runtime.hooks, runtime.parts));
    const domain = cookieSyncDomainOf(launch.loginUrl);
    if (domain) await step(restoreStoreCookies(browser, { domain, choose: launch.chooseCookies }, log));
    if (runtime.parts.process.gone.aborted) throw new LaunchGivenUpError("LAUNCH_OVERTAKEN");
    if (domain) runtime.startCookieSnapshots(domain, onCookiesSnapshot);
    return { exitIp };
  } catch (error) {
    await closeAborted(runtime);
    throw error;
  }
}

async function planStore(launch: NativeStoreLaunchOptions, attempt: LaunchAttempt): Promise<RuntimePlan> {
  const { storeId, companyId, companyName, localProxyPort, managedPluginPaths = [] } = launch;
  const { userDataDir } = attempt.surroundings;
  const details = { storeId, localProxyPort, managedExtensionCount: managedPluginPaths.length };
  const extensionDir = await beginAttempt(attempt, "store", details);
  const pluginCache = resolveManagedPluginsDir(userDataDir);
  const extensionDirs = await resolveManagedExtensionDirs(extensionDir, managedPluginPaths, pluginCache);
  const profileDir = resolveStoreProfileDir(userDataDir, launch);
  const storeName = launch.runtimePageContext?.env.name;
  return {
    runtimeKey: storeId,
    profileDir,
    downloadDir: claimDownloadDir(userDataDir, { companyName, companyId, storeName, storeId }),
    flags: storeLaunchFlags(profileDir, launch, extensionDirs),
    startUrl: BOOTSTRAP_PAGE_URL,
    isBehind: launch.isBehind,
    hasExtension: Boolean(extensionDir),
    isLaunchCurrent: launch.isLaunchCurrent,
    onClosed: attempt.onClosed,
    log: attempt.log,
  };
}

async function closeAborted(runtime: NativeRuntime): Promise<void> {
  const { process, log } = runtime.parts;
  if (process.gone.aborted) return;
  await runtime.close().catch((cleanupError) => {
    log("warn", "[browser-mode] failed to close an aborted native launch", { cleanupError });
  });
}
