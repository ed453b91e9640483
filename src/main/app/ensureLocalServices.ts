import { spawn } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { readJsonFile, replaceFileSync } from "@korvane/files";
import { check, nonEmptyText, openRecord, positiveInteger } from "@korvane/protocol";
import type { Logger } from "#shared/logging/Logger.ts";

export interface LocalServicesLaunch {
  dir: string;
  port: number;
  /** Starts the server; it is named by path, because a release doesn't contain it. */
  serverCommand: [executable: string, ...args: string[]];
  /** Starts this application once more on the same profile; the server appends a link. */
  applicationCommand: string[];
  env: Record<string, string | undefined>;
  log: Logger;
}

const START_TIMEOUT_MS = 5000;
const POLL_INTERVAL_MS = 20;
/** Enough for a second launch to find the same user-data folder, lock and desktop. */
const LAUNCH_VARIABLE = /^(HOME|PATH|LANG|DISPLAY|WAYLAND_DISPLAY|XAUTHORITY|(XDG|DBUS|KORVANE)_\w+)$/;

const Announcement = openRecord({ port: positiveInteger, token: nonEmptyText });

/** Starts the local services unless they run; they end by themselves after their last user. Never rejects. */
export async function ensureLocalServices(launch: LocalServicesLaunch): Promise<void> {
  try {
    registerAsUser(launch);
    if (!(await isAnswering(launch.dir))) await startServer(launch);
  } catch (error) {
    launch.log.warn("[local-services] not available; `npm run services` tells why:", error);
  }
}

function registerAsUser({ dir, applicationCommand, env }: LocalServicesLaunch): void {
  mkdirSync(join(dir, "users"), { recursive: true, mode: 0o700 });
  writeFileSync(join(dir, "users", String(process.pid)), "");
  const launchEnv = Object.fromEntries(Object.entries(env).filter(([name]) => LAUNCH_VARIABLE.test(name)));
  replaceFileSync(join(dir, "app.json"), JSON.stringify({ command: applicationCommand, env: launchEnv }), {
    mode: 0o600,
  });
}

async function startServer({ dir, port, serverCommand: [executable, ...args] }: LocalServicesLaunch): Promise<void> {
  const options = ["--dir", dir, "--port", String(port), "--until-unused"];
  const server = spawn(executable, [...args, ...options], { detached: true, stdio: "ignore" });
  // A command that can't be started also has an exit code, which is looked at below.
  server.on("error", () => {}).unref();
  const deadline = performance.now() + START_TIMEOUT_MS;
  while (!(await isAnswering(dir))) {
    if (server.exitCode !== null) throw new Error(`The server ended with code ${server.exitCode}`);
    if (performance.now() > deadline) throw new Error("The server did not answer in time");
    await delay(POLL_INTERVAL_MS);
  }
}

/** Asking is surer than the process id in the file, which after a reboot may be anybody's. */
async function isAnswering(dir: string): Promise<boolean> {
  const announced = check(Announcement, readJsonFile(join(dir, "services.json")));
  if (!announced.ok) return false;
  const { port, token } = announced.value;
  const request = { headers: { "X-Local-Token": token }, signal: AbortSignal.timeout(1000) };
  return fetch(`http://127.0.0.1:${port}/__local/clock`, request).then(
    (response) => response.ok,
    () => false,
  );
}
