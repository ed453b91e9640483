import { spawn } from "node:child_process";
import { createHmac, randomUUID } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { readJsonFile, replaceFileSync } from "@korvane/files";
import { check, nonEmptyText, openRecord, positiveInteger } from "@korvane/protocol";

export interface LocalServicesLaunch {
  dir: string;
  port: number | undefined;
  /** Starts the server; it is named by path, because a release doesn't contain it. */
  serverCommand: [executable: string, ...args: string[]];
  /** Starts this application once more on the same profile; the server appends a link. */
  applicationCommand: string[];
  env: Record<string, string | undefined>;
}

/** It waits a while for its port before it takes another. */
const START_TIMEOUT_MS = 20_000;
const POLL_INTERVAL_MS = 20;
/** Enough for a second launch to find the same user-data folder, lock and desktop. */
const LAUNCH_VARIABLE = /^(HOME|PATH|LANG|DISPLAY|WAYLAND_DISPLAY|XAUTHORITY|(XDG|DBUS|KORVANE)_\w+)$/;

const Announcement = openRecord({ pid: positiveInteger, port: positiveInteger, token: nonEmptyText });

/** Starts the local services unless they run, and gives their port. They end by themselves after their last user. */
export async function ensureLocalServices(launch: LocalServicesLaunch): Promise<number> {
  registerAsUser(launch);
  return ((await findRunning(launch.dir)) ?? (await startServer(launch))).port;
}

function registerAsUser({ dir, applicationCommand, env }: LocalServicesLaunch): void {
  mkdirSync(join(dir, "users"), { recursive: true, mode: 0o700 });
  writeFileSync(join(dir, "users", String(process.pid)), "");
  const launchEnv = Object.fromEntries(Object.entries(env).filter(([name]) => LAUNCH_VARIABLE.test(name)));
  replaceFileSync(join(dir, "app.json"), JSON.stringify({ command: applicationCommand, env: launchEnv }), {
    mode: 0o600,
  });
}

async function startServer({ dir, port, serverCommand: [executable, ...args] }: LocalServicesLaunch) {
  const options = ["--dir", dir, "--until-unused", ...(port === undefined ? [] : ["--port", String(port)])];
  const server = spawn(executable, [...args, ...options], { detached: true, stdio: "ignore" });
  // A command that can't be started also has an exit code, which is looked at below.
  server.on("error", () => {}).unref();
  const deadline = performance.now() + START_TIMEOUT_MS;
  for (;;) {
    const running = await findRunning(dir);
    // Another launch may have been quicker, and one folder has one server.
    if (running && running.pid !== server.pid) server.kill();
    if (running) return running;
    if (server.exitCode !== null) throw new Error(`The server ended with code ${server.exitCode}`);
    if (performance.now() > deadline) throw new Error("The server did not answer in time");
    await delay(POLL_INTERVAL_MS);
  }
}

/**
 * Whoever holds the port has to show that it knows the token, which lies where only this user can read it. It isn't
 * sent: after a crash or a reboot the port may be anybody's. Or it is already that of the server that we are starting, while
 * the file still names the one before.
 */
async function findRunning(dir: string) {
  const announced = check(Announcement, readJsonFile(join(dir, "services.json")));
  if (!announced.ok) return undefined;
  const { pid, port, token } = announced.value;
  const challenge = randomUUID();
  const answer = await fetch(`http://127.0.0.1:${port}/__local/proof?challenge=${challenge}`, {
    redirect: "error",
    signal: AbortSignal.timeout(1000),
  })
    .then((response) => response.text())
    .catch(() => undefined);
  const proof = createHmac("sha256", token).update(`${pid} ${port} ${challenge}`).digest("hex");
  return answer === proof ? announced.value : undefined;
}
