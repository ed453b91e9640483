import { realpathSync } from "node:fs";
import { basename, delimiter, join } from "node:path";
import { ShellUnavailableError } from "../ShellUnavailableError.ts";

// The binary itself comes first: the script on the PATH adds the user's own flags and extensions.
const BINARIES = [
  "/usr/lib/chromium/chromium",
  "/usr/lib/chromium-browser/chromium-browser",
  "/usr/lib64/chromium-browser/chromium-browser",
];

/** The sandbox refuses to run as root; the second flag drops the warning bar about the first. */
export const ROOT_FLAGS = ["--no-sandbox", "--test-type"];

/** The Chromium that draws our windows. A snap may not open hidden folders, where our profiles and downloads lie. */
export function findChromium(env: NodeJS.ProcessEnv, follow = followLinks): string {
  const folders = (env.PATH ?? "").split(delimiter).filter(Boolean);
  const binary = [...BINARIES, ...folders.map((folder) => join(folder, "chromium"))].find((path) => {
    const target = follow(path);
    return target && basename(target) !== "snap";
  });
  if (binary) return binary;
  throw new ShellUnavailableError(
    "windows",
    "Chromium is needed to open windows, and it is not installed as a package. To install it: sudo apt-get install chromium",
  );
}

function followLinks(path: string): string | undefined {
  try {
    return realpathSync(path);
  } catch {
    // There is no such program.
    return undefined;
  }
}
