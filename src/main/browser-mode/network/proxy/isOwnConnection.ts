import { readFile } from "node:fs/promises";
import type { Socket } from "node:net";
import { shareNextRun } from "#shared/shareNextRun.ts";

/** The system searches through all that it has for each reading, so many connections at once take one together. */
const readTable = shareNextRun(() => readFile("/proc/net/tcp", "latin1"));
const LOOPBACK = "127.0.0.1";
const LOOPBACK_IN_TABLE = "0100007F";
/** The table changes while it is read, so a connection may be missing from it once. */
const READINGS = 3;

/** Whether this user's program is at the other end. Anybody on the computer can reach a port of ours. */
export async function isOwnConnection({ localPort, remoteAddress, remotePort }: Socket): Promise<boolean> {
  // Other systems have no such table.
  if (process.platform !== "linux") return true;
  if (remoteAddress !== LOOPBACK) return false;
  const ends = `: ${entryOf(remotePort)} ${entryOf(localPort)} `;
  for (let reading = 0; reading < READINGS; reading++) {
    const table = await readTable();
    const at = table.indexOf(ends);
    if (at < 0) continue;
    const [, , , , , , , user, , file] = table.slice(at + 1, table.indexOf("\n", at)).split(/\s+/);
    // Without a file the program has let go of it, and the user reads as root.
    return file !== "0" && Number(user) === process.getuid?.();
  }
  return false;
}

const entryOf = (port = 0) => `${LOOPBACK_IN_TABLE}:${port.toString(16).toUpperCase().padStart(4, "0")}`;
