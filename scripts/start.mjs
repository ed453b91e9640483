import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, readlinkSync } from "node:fs";
import { connect } from "node:net";
import { homedir } from "node:os";
import { join } from "node:path";
import { root } from "./project.mjs";
import { BROWSER, DESKTOP_TOOLS, installPackages, runScript } from "./setup.mjs";

if (existsSync(join(root, "dist/main/main.js")) && (await isRunning())) {
  // A build would take away the files that its window has yet to load.
  console.log("Korvane is already running. After an update, quit it first: `npm start` then opens the new version.");
} else {
  installPackages(BROWSER, DESKTOP_TOOLS);
  runScript("build.mjs");
}

if (process.platform === "linux" && !process.env.DISPLAY) {
  console.warn("There is no display (DISPLAY is not set), so Korvane runs without a visible window. Ctrl+C ends it.");
}

let application = run([process.execPath, root, ...process.argv.slice(2)]);
// The terminal sends Ctrl+C to the application too; we stay until it has shut down.
process.on("SIGINT", () => {});
process.on("SIGTERM", () => application.kill("SIGTERM"));

/** Asks the socket that the application's lock names; one that was killed leaves the lock behind, but doesn't answer. */
async function isRunning() {
  try {
    const lock = join(process.env.XDG_CONFIG_HOME || join(homedir(), ".config"), "Korvane/instance.lock");
    const connection = connect(readlinkSync(lock).replace(/^\d+:\d+:/, ""));
    await once(connection, "connect");
    connection.destroy();
    return true;
  } catch {
    return false;
  }
}

/**
 * One that wants to start anew, as after an imported backup, leaves the command to us: so it stays in this terminal.
 * @param {string[]} command
 */
function run([program = "", ...args]) {
  const env = { ...process.env, SHELL_LAUNCHER: String(process.pid) };
  const child = spawn(program, args, { env, stdio: ["inherit", "inherit", "inherit", "pipe"] });
  let told = "";
  child.stdio[3]?.on("data", (text) => {
    told += text;
  });
  child.on("close", (code, signal) => {
    if (signal) console.error(`Korvane was killed (${signal}). Drafts are kept: \`npm start\` goes on.`);
    const next = told.split("\n").find((line) => line.startsWith("["));
    if (!next) process.exit(code ?? 1);
    application = run(JSON.parse(next));
  });
  return child;
}
