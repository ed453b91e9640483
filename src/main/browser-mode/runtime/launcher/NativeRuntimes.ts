import { mkdir } from "node:fs/promises";
import { DIRECT_RUNTIME_KEY } from "@korvane/protocol";
import { summarizeError } from "#shared/logging/summarizeError.ts";
import { SerialQueue } from "#shared/SerialQueue.ts";
import type { LogBrowserMode } from "../../../telemetry/log/BrowserConsoleLog.ts";
import type { BrowserKeys } from "../../network/server/BrowserKeys.ts";
import type { createExtensionErrorReportIdentitySync } from "../devtools/extension/createExtensionErrorReportIdentitySync.ts";
import type { KernelManager } from "../kernel/KernelManager.ts";
import { KernelNotInstalledError } from "../kernel/KernelNotInstalledError.ts";
import {
  defaultLaunchFlags,
  KERNEL_BINARY_PATH_VARIABLE,
  type KernelEnvironment,
} from "../kernel/kernelEnvironment.ts";
import { clearProfileDir } from "../profile/clearProfileDir.ts";
import { ensureProfilePreferences, patchBookmarkBar } from "../profile/profilePreferences.ts";
import type { AgentDownloads } from "./AgentDownloads.ts";
import { browserEnvironment } from "./browserEnvironment.ts";
import { LaunchGivenUpError } from "./LaunchGivenUpError.ts";
import { mergeChromiumFlags } from "./launchFlags.ts";
import { NativeRuntime, type OnRuntimeClosed } from "./NativeRuntime.ts";
import { type CrashGuard, KernelProcess } from "./processes/KernelProcess.ts";
import { ProfileProcesses } from "./processes/ProfileProcesses.ts";
import type { SystemProcesses } from "./processes/SystemProcesses.ts";
import { failureFields, logWith, type RuntimeLog } from "./RuntimeLog.ts";
import type { PageHosts } from "./startUrls.ts";

export interface NativeRuntimesOptions extends PageHosts {
  kernelManager: Pick<KernelManager, "ensureReady" | "retain">;
  /** The one that the kernel manager has. Browsers start with it, less our own variables. */
  env: KernelEnvironment;
  /** The browser server's. */
  browserKeys: Pick<BrowserKeys, "issue" | "revoke">;
  /** Windows' kill-on-close job. Other systems have no such thing. */
  createCrashGuard?(): CrashGuard;
  identitySync: Pick<ReturnType<typeof createExtensionErrorReportIdentitySync>, "attachBrowser" | "detachBrowser">;
  now(): number;
  logBrowserMode: LogBrowserMode;
}

export interface RuntimePlan {
  runtimeKey: string;
  profileDir: string;
  downloadDir: string;
  flags: string[];
  startUrl: string;
  /** Its window leaves the person's in front, with the keyboard. */
  isBehind?: boolean;
  hasExtension: boolean;
  isLaunchCurrent?(): boolean;
  onClosed: OnRuntimeClosed;
  log: RuntimeLog;
}

const RAISING_MS = 2000;

/** The browsers that run, by runtime store key, and the work on their profiles. Stores and the direct one start alike. */
export class NativeRuntimes {
  private readonly running = new Map<string, NativeRuntime>();
  private readonly clearingProfiles = new Set<string>();
  /** A clear never meets a launch that is still writing into the folder. */
  private readonly profileWork = new SerialQueue();

  constructor(
    private readonly options: NativeRuntimesOptions,
    private readonly system: SystemProcesses,
    private readonly downloads: AgentDownloads,
  ) {}

  get(key: string): NativeRuntime | undefined {
    return this.running.get(key);
  }

  all(): NativeRuntime[] {
    return [...this.running.values()];
  }

  assertLaunchCurrent({ profileDir, isLaunchCurrent }: Pick<RuntimePlan, "profileDir" | "isLaunchCurrent">): void {
    if (isLaunchCurrent?.() === false) throw new LaunchGivenUpError("LAUNCH_OVERTAKEN");
    if (this.clearingProfiles.has(profileDir)) throw new LaunchGivenUpError("PROFILE_BEING_CLEARED");
  }

  /** Returns as soon as the process runs. */
  async start(plan: RuntimePlan): Promise<NativeRuntime> {
    this.assertLaunchCurrent(plan);
    const profile = this.profileOf(plan.profileDir, plan.log);
    await this.profileWork.run(plan.profileDir, () => this.prepareProfile(profile, plan));
    this.assertLaunchCurrent(plan);
    return this.spawn(profile, plan);
  }

  /** Ends whatever uses the profile first. While that isn't certain, nothing is removed. */
  async clearStoppedProfile(profileDir: string): Promise<void> {
    if (this.clearingProfiles.has(profileDir)) throw new Error("Browser profile is already being cleared");
    this.clearingProfiles.add(profileDir);
    try {
      const runtime = this.all().find(({ parts }) => parts.profile.profileDir === profileDir);
      runtime?.stopCookieSnapshots();
      await runtime?.close();
      await this.profileWork.run(profileDir, async () => {
        const profile = this.profileOf(profileDir, logWith(this.options.logBrowserMode, {}));
        const isUnused = await profile.terminateStaleProfileProcesses();
        if (!isUnused) throw new Error("Browser profile processes could not be listed");
        await clearProfileDir(profileDir);
      });
    } finally {
      this.clearingProfiles.delete(profileDir);
    }
  }

  private profileOf(profileDir: string, log: RuntimeLog): ProfileProcesses {
    return new ProfileProcesses(profileDir, { system: this.system, log, now: this.options.now });
  }

  private async prepareProfile(profile: ProfileProcesses, plan: RuntimePlan): Promise<void> {
    const { profileDir, downloadDir, log } = plan;
    await mkdir(downloadDir, { recursive: true });
    // First, since a browser writes its preferences as it ends.
    await profile.terminateStaleNativeProfile();
    await ensureProfilePreferences(profileDir, downloadDir, kindOf(plan), this.options.logBrowserMode);
    await patchBookmarkBar(profileDir).catch((error) => {
      log("warn", "[browser-mode] failed to configure bookmark bar", { profileDir, ...summarizeError(error) });
    });
  }

  private spawn(profile: ProfileProcesses, plan: RuntimePlan): NativeRuntime {
    const { kernelManager, identitySync, shellWeb, getBrowserServerPort, browserKeys, logBrowserMode, now } =
      this.options;
    const { runtimeKey, downloadDir, hasExtension } = plan;
    const process = this.spawnProcess(plan);
    const releaseKernel = kernelManager.retain();
    const browserServerPort = getBrowserServerPort();
    const browserServerKey = browserKeys.issue(runtimeKey);
    const shellWebOrigin = shellWeb.url;
    const extensionRuntime = browserServerPort
      ? { storeId: runtimeKey, browserServerPort, browserServerKey, shellWebOrigin }
      : undefined;
    const runtime = new NativeRuntime({
      runtimeKey,
      kind: kindOf(plan),
      process,
      profile,
      downloadDir,
      hasExtension,
      system: this.system,
      hosts: { shellWeb, getBrowserServerPort },
      browserServerKey,
      browserOptions: { shellWebOrigin, extensionRuntime, logBrowserMode },
      downloadObserver: {
        onBegin: (event) => this.downloads.handleDownloadBegin(runtimeKey, event),
        onProgress: (event) => this.downloads.handleDownloadProgress(event),
      },
      onClosed: (closeCause) => {
        if (this.running.get(runtimeKey) === runtime) this.running.delete(runtimeKey);
        this.downloads.handleRuntimeGone(runtimeKey);
        releaseKernel();
        browserKeys.revoke(browserServerKey);
        identitySync.detachBrowser(runtime.connection.browser);
        plan.onClosed(closeCause);
      },
      log: logWith(plan.log, { processPid: process.pid }),
      now,
    });
    runtime.connection.observe((browser) => identitySync.attachBrowser(browser));
    if (plan.isBehind) void this.openBehind(runtime, plan);
    this.running.set(runtimeKey, runtime);
    return runtime;
  }

  /** Only a window that the browser is asked for can open so. */
  private async openBehind({ connection }: NativeRuntime, { startUrl, log }: RuntimePlan): Promise<void> {
    try {
      await (await connection.getBrowser()).createPage(startUrl, { background: true });
      // It hasn't taken the keyboard, but may lie over the window that has it.
      const raising = ["getactivewindow", "windowraise"];
      if (this.system.platform === "linux") await this.system.run("xdotool", raising, RAISING_MS).catch(() => {});
    } catch (error) {
      log("warn", "[browser-lifecycle] failed to open the first window", failureFields(error));
    }
  }

  private spawnProcess(plan: RuntimePlan): KernelProcess {
    const { env, createCrashGuard } = this.options;
    const { flags, startUrl, isBehind, log } = plan;
    const kind = kindOf(plan);
    const binaryPath = env[KERNEL_BINARY_PATH_VARIABLE];
    if (!binaryPath) throw new KernelNotInstalledError();
    const args = [...mergeChromiumFlags(defaultLaunchFlags(env), flags), isBehind ? "--no-startup-window" : startUrl];
    log("log", `[korvane][native-lifecycle] spawning native ${kind} browser`);
    const browserEnv = browserEnvironment(env, this.system.platform);
    const process = KernelProcess.spawn({ binaryPath, args, env: browserEnv, createCrashGuard, log });
    if (!process)
      throw new Error(`failed to spawn native ${kind === "direct" ? "direct " : ""}browser process (no pid)`);
    log("log", `[korvane][native-lifecycle] native ${kind} browser spawned`, { processPid: process.pid });
    return process;
  }
}

function kindOf({ runtimeKey }: RuntimePlan) {
  return runtimeKey === DIRECT_RUNTIME_KEY ? "direct" : "store";
}
