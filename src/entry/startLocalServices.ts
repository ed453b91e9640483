import type { ServiceSettings } from "@korvane/settings";
import { DATA_RECOVERY_FLAG } from "../main/app/bootstrap/recoveryProfile.ts";
import { ensureLocalServices } from "../main/app/ensureLocalServices.ts";
import { builtFiles } from "./builtFiles.ts";
import type { MainCore } from "./mainCore.ts";

/** Gives their port, or nothing when they can't be had. Never fails. */
export async function startLocalServices(
  wanted: ServiceSettings["localServices"],
  { shell: { app }, profile, diagnostics }: Pick<MainCore, "shell" | "profile" | "diagnostics">,
): Promise<number | undefined> {
  try {
    return await ensureLocalServices({
      ...wanted,
      serverCommand: [app.path("exe"), builtFiles.localServices],
      applicationCommand: [
        app.path("exe"),
        app.path("app"),
        ...(profile.onRecoveryProfile ? [DATA_RECOVERY_FLAG] : []),
      ],
      env: process.env,
    });
  } catch (error) {
    diagnostics.log.warn("[local-services] not available; `npm run services` tells why:", error);
  }
}
