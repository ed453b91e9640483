/*
 * Gives the telemetry tests real services, settings and logs to work on. A log writes into a
 * folder, by default a fresh temporary one, and the lines on disk are read back through the same
 * parser that the log code exports.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { startLocalServices } from "@korvane/local-services";
import { resolveServiceSettings } from "@korvane/settings";
import { onTestFinished } from "vitest";
import { temporaryFolder } from "../app/temporaryFolder.fixture.ts";
import { parseLogLines } from "./log/logFile.ts";
import { MainLog, type MainLogOptions } from "./log/MainLog.ts";

/** Local services for the running test, and the settings that point at them. */
export async function startServices() {
  const services = await startLocalServices();
  // Closing is registered here, so a test that calls this has nothing to shut down itself.
  onTestFinished(() => services.close());
  const sources = { env: services.env, stored: {}, isPackaged: false, localServicesDir: services.dir };
  return { services, settings: resolveServiceSettings(sources) };
}

export function createLog(folder = temporaryFolder(), options: Partial<MainLogOptions> = {}): MainLog {
  // The overrides are spread last, so a test can replace even the path or the versions.
  return new MainLog({ path: () => join(folder, "main.log"), appVersion: "1.2.3", runtimeVersion: "9", ...options });
}

export function linesIn(path: string) {
  return parseLogLines(readFileSync(path, "utf8"));
}
