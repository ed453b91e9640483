import { existsSync } from "node:fs";
import { delimiter, join } from "node:path";
import { ShellUnavailableError } from "../ShellUnavailableError.ts";

// The binary itself comes first: the script on the PATH adds the user's own flags and extensions.
const BINARIES = ["/usr/lib/chromium/chromium", "/usr/lib64/chromium-browser/chromium-browser"];
const COMMANDS = ["chromium", "chromium-browser"];

/** The sandbox refuses to run as root; the second flag drops the warning bar about the first. */
export const ROOT_FLAGS = ["--no-sandbox", "--test-type"];

/** The Chromium that draws our windows. */
export function findChromium(env: NodeJS.ProcessEnv, exists: (path: string) => boolean = existsSync): string {
  const folders = (env.PATH ?? "").split(delimiter).filter(Boolean);
  const onPath = COMMANDS.flatMap((command) => folders.map((folder) => join(folder, command)));
  const binary = [...BINARIES, ...onPath].find((path) => exists(path));
  if (binary) return binary;
  throw new ShellUnavailableError(
    "windows",
    "Chromium is needed to open windows, and it is not installed. To install it: sudo apt-get install chromium",
  );
}
