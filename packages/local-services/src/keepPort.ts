import { spawn } from "node:child_process";
import type { Server } from "node:net";

/** The descriptor under which a successor finds the socket that it is to listen on. */
export const KEPT_SOCKET = 3;

/**
 * If this process dies, its clients go on sending their sign-in to its port, which somebody else could take. So a shell
 * has the listening socket too, and starts a successor with it. Returns what calls that off.
 */
export function keepPort(server: Server, successor: string[]): () => void {
  const { fd } = Object(server)._handle;
  // What it reads ends with this process.
  const keeper = spawn("/bin/sh", ["-c", 'read -r _; exec "$@"', "sh", ...successor], {
    stdio: ["pipe", "ignore", "ignore", fd],
  });
  keeper.on("error", () => {}).unref();
  return () => void keeper.kill();
}
