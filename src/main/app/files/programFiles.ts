import type { Stats } from "node:fs";
import { realpath, stat } from "node:fs/promises";
import { extname } from "node:path";
import type { Platform } from "@korvane/shell";
import { readFirstBytes } from "./readBytes.ts";

/** ELF, Windows programs, then Mach-O and its universal form in both widths and byte orders. */
const PROGRAM_SIGNATURE = /^(7f454c46|4d5a|feedfac[ef]|c[ef]faedfe|cafebab[ef]|b[ef]bafeca)/;
const SCRIPT_SIGNATURE = /^2321/;

const RUN_ANYWHERE = ["exe", "msi", "com", "bat", "cmd", "scr", "lnk", "url", "desktop", "appimage", "jar"];
const RUN_ONLY_ON: Partial<Record<Platform, string[]>> = {
  win32: [
    ...["pif", "cpl", "msc", "msp", "hta", "chm", "reg", "scf", "application", "appref-ms", "settingcontent-ms"],
    // Scripts, which on Windows go to their interpreter and not to an editor.
    ...["js", "jse", "vbs", "vbe", "wsf", "wsh", "py", "pyw", "pyz", "sh"],
  ],
  darwin: ["app", "command", "tool", "terminal", "workflow", "pkg", "webloc", "inetloc", "fileloc"],
};

/** Every program has such a byte near its start, and no text that begins with "MZ". */
const CONTROL_BYTE = /^(..)*0[0-8]/;

/** Whether the file begins like a program or a script. */
export async function hasExecutableMagic(path: string): Promise<boolean> {
  const signature = await readSignature(path);
  return SCRIPT_SIGNATURE.test(signature) || (PROGRAM_SIGNATURE.test(signature) && CONTROL_BYTE.test(signature));
}

/**
 * Whether opening the file with the system would run it, or follow it as a shortcut to who knows where.
 * An execute bit alone doesn't count (files from a USB stick all have one), nor a script that opens in an editor.
 */
export async function runsWhenOpened(path: string, platform: Platform): Promise<boolean> {
  const target = await realpath(path);
  const stats = await stat(target);
  const isFile = stats.isFile();
  // macOS hands a file that has an execute bit and no extension to the terminal, which runs it.
  if (platform === "darwin" && isFile && !extensionOf(target) && hasExecuteBit(stats)) return true;
  const extensions = [...(isFile ? RUN_ANYWHERE : []), ...(RUN_ONLY_ON[platform] ?? [])];
  if (isFile || platform === "darwin") {
    if (extensions.includes(extensionOf(path)) || extensions.includes(extensionOf(target))) return true;
  }
  return isFile && PROGRAM_SIGNATURE.test(await readSignature(target));
}

const hasExecuteBit = ({ mode }: Stats) => (mode & 0o111) !== 0;

/** In lower case and without the dot; "" for a name such as ".env". */
export function extensionOf(path: string): string {
  return extname(path).slice(1).toLowerCase();
}

async function readSignature(path: string): Promise<string> {
  return (await readFirstBytes(path, 8)).toString("hex");
}
