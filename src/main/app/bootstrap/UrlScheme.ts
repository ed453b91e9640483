import { execFile } from "node:child_process";
import { posix } from "node:path";
import { promisify } from "node:util";
import type { App, Platform } from "@korvane/shell";
import type { Logger } from "#shared/logging/Logger.ts";

const DEV_BUNDLE_ID = "com.korvane.desktop.dev";
const PLIST_BUDDY = "/usr/libexec/PlistBuddy";
const LSREGISTER =
  "/System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework/Support/lsregister";
const TOOL_TIMEOUT_MS = 30_000;

export interface UrlSchemeOptions {
  scheme: string;
  platform: Platform;
  app: Pick<App, "isPackaged" | "path" | "registerUrlScheme">;
  /** What starts an installed release on Linux, whatever its version. */
  launcher?: string;
  log: Logger;
  /** Resolves with the tool's output. */
  runTool?: (tool: string, args: string[]) => Promise<string>;
}

/** Makes the system hand links of our scheme to this application. On Linux only a release asks for that. */
export class UrlScheme {
  constructor(private readonly options: UrlSchemeOptions) {}

  async register(): Promise<void> {
    const { platform, app, log, launcher, scheme } = this.options;
    if (platform === "linux") {
      if (launcher && !app.registerUrlScheme(scheme, [launcher])) log.warn("[protocol] registration failed (linux)");
      return;
    }
    if (this.isMacDevelopmentRun()) {
      const isPatched = await this.isDevBundlePatched();
      const ok = this.askSystem({ withCommand: !isPatched });
      return log.info(`[protocol] registered darwin dev (${isPatched ? "already patched" : "fallback"}) ok=${ok}`);
    }
    const where = platform === "win32" ? "win32" : "darwin packaged";
    if (this.askSystem({ withCommand: !app.isPackaged })) log.info(`[protocol] registered ${where}`);
    else log.warn(`[protocol] registration failed (${where})`);
  }

  /** macOS routes a scheme only to a bundle that lists it, so a development run adds it to the bundle it runs in. */
  async patchDevBundle(): Promise<void> {
    if (!this.isMacDevelopmentRun() || (await this.isDevBundlePatched())) return;
    const { scheme, log } = this.options;
    let original: { bundleId: string; hadUrlTypes: boolean } | undefined;
    try {
      const bundleId = await this.plist("Print :CFBundleIdentifier");
      original = { bundleId, hadUrlTypes: (await this.tryPlist("Print :CFBundleURLTypes")) !== undefined };
      await this.plist(`Set :CFBundleIdentifier ${DEV_BUNDLE_ID}`);
      await this.tryPlist("Delete :CFBundleURLTypes");
      await this.plist("Add :CFBundleURLTypes array");
      await this.plist("Add :CFBundleURLTypes:0 dict");
      await this.plist("Add :CFBundleURLTypes:0:CFBundleURLSchemes array");
      await this.plist(`Add :CFBundleURLTypes:0:CFBundleURLSchemes:0 string ${scheme}`);
      await this.plist(`Add :CFBundleURLTypes:0:CFBundleURLName string ${DEV_BUNDLE_ID}`);
      await this.run(LSREGISTER, ["-f", this.bundlePath()]);
      await this.run("codesign", ["--force", "-s", "-", this.bundlePath()]);
      this.askSystem({ withCommand: false });
      log.info("[protocol] async patch completed, scheme registered");
    } catch (error) {
      log.warn("[protocol] async patch failed:", error);
      if (original) await this.revert(original);
      throw error;
    }
  }

  private async isDevBundlePatched(): Promise<boolean> {
    return (
      (await this.tryPlist("Print :CFBundleIdentifier")) === DEV_BUNDLE_ID &&
      (await this.tryPlist("Print :CFBundleURLTypes:0:CFBundleURLSchemes:0")) === this.options.scheme
    );
  }

  private async revert({ bundleId, hadUrlTypes }: { bundleId: string; hadUrlTypes: boolean }): Promise<void> {
    try {
      await this.plist(`Set :CFBundleIdentifier ${bundleId}`);
      if (!hadUrlTypes) await this.tryPlist("Delete :CFBundleURLTypes");
      this.options.log.info("[protocol] reverted Info.plist after async patch failure");
    } catch (error) {
      this.options.log.error("[protocol] failed to revert Info.plist:", error);
    }
  }

  /** In a development run the executable alone doesn't start this application: it needs our folder too. */
  private askSystem({ withCommand }: { withCommand: boolean }): boolean {
    const { app, scheme } = this.options;
    return app.registerUrlScheme(scheme, withCommand ? [app.path("exe"), app.path("app")] : undefined);
  }

  private isMacDevelopmentRun(): boolean {
    return this.options.platform === "darwin" && !this.options.app.isPackaged;
  }

  private bundlePath(): string {
    return posix.resolve(this.options.app.path("exe"), "../../..");
  }

  private plist(command: string): Promise<string> {
    return this.run(PLIST_BUDDY, ["-c", command, `${this.bundlePath()}/Contents/Info.plist`]);
  }

  /** For a key that may not be there. */
  private tryPlist(command: string): Promise<string | undefined> {
    return this.plist(command).catch(() => undefined);
  }

  private async run(tool: string, args: string[]): Promise<string> {
    const { runTool = runSystemTool } = this.options;
    return (await runTool(tool, args)).trim();
  }
}

async function runSystemTool(tool: string, args: string[]): Promise<string> {
  return (await promisify(execFile)(tool, args, { timeout: TOOL_TIMEOUT_MS })).stdout;
}
