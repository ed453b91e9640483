/*
 * Finds the machine's hardware id and derives from it the device id and the app identity. Both
 * answers are wrapped in once, and the identity takes its id from computeDeviceId, so the hardware
 * is asked a single time per device object. A lookup that fails is logged and becomes "".
 */
import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { hostname } from "node:os";
import { once } from "es-toolkit/function";
import type { AppIdentity } from "#shared/AppIdentity.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import { APP_VERSION } from "#shared/release.ts";

/** Each answer is found at the first call, not during start-up, and kept for the launch. */
export interface Device {
  /** "" on a machine without a readable hardware id. */
  computeDeviceId(): string;
  getAppIdentity(): AppIdentity;
}

/**
 * Passed in, so that the lookup for any platform can run on canned answers.
 */
export interface MachineProbe {
  run(command: string, args: string[]): string;
  readFile(path: string): string;
}

const THIS_MACHINE: MachineProbe = {
  // Blocks the process while the command runs. After three seconds it is stopped and the call
  // throws.
  run: (command, args) => execFileSync(command, args, { encoding: "utf8", timeout: 3000, windowsHide: true }),
  readFile: (path) => readFileSync(path, "utf8"),
};

export function createDevice(platform: string, log: Logger, machine = THIS_MACHINE): Device {
  // The catch sits inside once, so a failure is kept as "" as well and isn't tried again.
  const computeDeviceId = once(() => {
    try {
      const hardwareId = readHardwareId(platform, machine);
      // An empty id isn't hashed, since its digest would be the same on every such machine.
      return hardwareId ? createHash("sha256").update(hardwareId).digest("hex") : "";
    } catch (error) {
      log.warn("[device-info] failed to read hardware id:", error);
      return "";
    }
  });
  const getAppIdentity = once(() => ({
    deviceId: computeDeviceId(),
    deviceName: hostname(),
    appVersion: APP_VERSION,
    arch: process.arch,
  }));
  return { computeDeviceId, getAppIdentity };
}

function readHardwareId(platform: string, { run, readFile }: MachineProbe): string | undefined {
  switch (platform) {
    case "darwin":
      return /"IOPlatformUUID"\s*=\s*"([^"]+)"/.exec(run("ioreg", ["-rd1", "-c", "IOPlatformExpertDevice"]))?.[1];
    case "win32": {
      const answer = run("reg", ["query", String.raw`HKLM\SOFTWARE\Microsoft\Cryptography`, "/v", "MachineGuid"]);
      return /MachineGuid\s+REG_SZ\s+([\da-f-]+)/i.exec(answer)?.[1];
    }
    case "linux":
      // The file ends in a newline, which would otherwise change the digest.
      return readFile("/etc/machine-id").trim();
    default:
      return undefined;
  }
}
