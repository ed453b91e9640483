import { DIRECT_RUNTIME_KEY } from "@korvane/protocol";
import { resolveDirectProfileDir, resolveDownloadDir } from "../profile/browserFolders.ts";
import { beginAttempt, type LaunchAttempt } from "./LaunchAttempt.ts";
import { directLaunchFlags } from "./launchFlags.ts";

export interface NativeDirectLaunchOptions {
  lifecycleId: string;
  url?: string;
  accountId?: string;
  companyId?: string;
  companyName?: string;
  isBehind?: boolean;
}

const DIRECT_DOWNLOAD_NAME = "普通浏览器";

/** One attempt. Returns as soon as the process runs. */
export async function attemptDirectLaunch(
  { companyId, companyName, isBehind }: NativeDirectLaunchOptions,
  startUrl: string,
  attempt: LaunchAttempt,
): Promise<void> {
  const { userDataDir } = attempt.surroundings;
  const extensionDir = await beginAttempt(attempt, "direct");
  const profileDir = resolveDirectProfileDir(userDataDir);
  const company = { companyName, companyId: companyId || "dev-company" };
  const store = { storeName: DIRECT_DOWNLOAD_NAME, storeId: DIRECT_RUNTIME_KEY };
  const runtime = await attempt.runtimes.start({
    runtimeKey: DIRECT_RUNTIME_KEY,
    profileDir,
    downloadDir: resolveDownloadDir(userDataDir, { ...company, ...store }),
    flags: directLaunchFlags(profileDir, extensionDir ? [extensionDir] : []),
    startUrl,
    isBehind,
    hasExtension: Boolean(extensionDir),
    onClosed: attempt.onClosed,
    log: attempt.log,
  });
  void runtime.connection.startMonitor();
}
