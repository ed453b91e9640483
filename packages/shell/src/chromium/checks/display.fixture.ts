/*
 * Starts Xvfb and openbox on a display of their own, and gives the display's name, a way to run
 * programs on it and a way to stop both.
 */
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { waitUntil } from "../../testing/real/waitUntil.ts";

/** A virtual screen with a window manager. */
export async function startDisplay() {
  const home = mkdtempSync(join(tmpdir(), "shell-display-"));
  // With `-displayfd 1` Xvfb picks a free display and prints its number once it is ready: "99" and
  // a line break become ":99".
  const flags = ["-displayfd", "1", "-screen", "0", "1600x1000x24", "-nolisten", "tcp", "-noreset"];
  const server = spawn("Xvfb", flags, { stdio: ["ignore", "pipe", "ignore"] });
  const name = `:${String(await once(server.stdout, "data")).trim()}`;
  const env = { PATH: process.env.PATH, HOME: home, DISPLAY: name };
  const manager = spawn("openbox", { env, stdio: "ignore" });
  const run = (program: string, ...args: string[]) => spawnSync(program, args, { env, encoding: "utf8" }).stdout.trim();
  await waitUntil("the window manager", () => run("wmctrl", "-m"));
  return {
    name,
    run,
    async stop() {
      // `kill` gives false for a process that has already gone, whose "exit" would be awaited
      // forever.
      for (const child of [manager, server]) if (child.kill()) await once(child, "exit");
      rmSync(home, { recursive: true });
    },
  };
}
