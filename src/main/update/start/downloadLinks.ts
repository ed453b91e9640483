import { execFileSync } from "node:child_process";
import type { ServiceSettings } from "@korvane/settings";
import type { UpdateDownloadLinks } from "#shared/update/updateRecords.ts";
import type { Machine } from "../feed/updateManifest.ts";

export type LinkSettings = Pick<ServiceSettings, "website" | "releases">;

/** Where this computer's user gets the newest installer by hand. Only the public channel has installers there. */
export function getUpdateDownloadLinks(
  channel: string,
  { website, releases }: LinkSettings,
  machine: Machine,
): UpdateDownloadLinks {
  const links: UpdateDownloadLinks = website.configured ? { website: `${website.url}/en/download/` } : {};
  if (channel !== "prod" || !releases.configured) return links;
  const base = `${releases.url}/prod/latest/Korvane`;
  const mac = machine.platform === "darwin" && macProcessor(machine.arch);
  if (mac) return { ...links, dmg: `${base}-mac-${mac}.dmg`, pkg: `${base}-mac-${mac}.pkg` };
  if (machine.platform === "win32" && machine.arch === "x64") return { ...links, exe: `${base}-win-x64.exe` };
  return links;
}

/** An x64 build may run on an arm64 processor, and the user should leave it. */
function macProcessor(arch: string): string | undefined {
  if (arch === "arm64") return arch;
  if (arch !== "x64") return undefined;
  return { "1": "arm64", "0": "x64" }[readMacArm64Flag() ?? ""];
}

function readMacArm64Flag(): string | undefined {
  try {
    return execFileSync("/usr/sbin/sysctl", ["-n", "hw.optional.arm64"], { timeout: 1000, stdio: "pipe" })
      .toString()
      .trim();
  } catch {
    return undefined;
  }
}
