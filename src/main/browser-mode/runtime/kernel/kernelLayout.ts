import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";

const PLATFORM_KEYS: Record<string, string> = {
  "darwin arm64": "darwin-arm64",
  "darwin x64": "darwin-x64",
  "linux x64": "linux-x64",
  "linux arm64": "linux-arm64",
  "win32 x64": "windows-x64",
};

export function getKernelPlatformKey(platform: string, arch: string): string {
  const key = PLATFORM_KEYS[`${platform} ${arch}`];
  if (!key) throw new Error(`Unsupported platform: ${platform} ${arch}`);
  return key;
}

export function kernelArchiveName(platform: string): string {
  return platform === "win32" ? "korvane.zip" : "korvane.tar.gz";
}

/** A version names a folder that is replaced with all it holds, so it must not be able to name another one. */
export function isKernelVersion(text: string): boolean {
  return /^[A-Za-z0-9][A-Za-z0-9._-]*$/.test(text);
}

/** Where the binary of a kernel that isn't unpacked yet is likely to be. */
export function predictBinaryPath(folder: string, platform: string): string {
  if (platform === "darwin") return join(folder, "Chromium.app", "Contents", "MacOS", "Chromium");
  return join(folder, platform === "win32" ? "chrome.exe" : "chrome");
}

/** Looks at the folder's top level only. */
export function findBinaryInDir(folder: string, platform: string): string | undefined {
  const endingWith = (suffix: string) => namesIn(folder).filter((name) => name.endsWith(suffix));
  if (platform === "darwin") {
    const bundles = ["Chromium.app", "Korvane.app", ...endingWith(".app")];
    return bundles.map((bundle) => findBinaryInBundle(folder, bundle)).find(Boolean);
  }
  const names = platform === "win32" ? ["chrome.exe", "Korvane.exe", ...endingWith(".exe")] : ["chrome", "korvane"];
  return names.map((name) => join(folder, name)).find((path) => existsSync(path));
}

function findBinaryInBundle(folder: string, bundle: string): string | undefined {
  const programs = join(folder, bundle, "Contents", "MacOS");
  const names = namesIn(programs).filter((name) => !name.startsWith("."));
  const binary = names.find((name) => `${name}.app` === bundle) ?? names[0];
  return binary && join(programs, binary);
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}
