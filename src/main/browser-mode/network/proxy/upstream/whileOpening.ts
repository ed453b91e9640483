import type { Socket } from "node:net";
import { raceWithSignal } from "#shared/failures/raceWithSignal.ts";

/** As a browser does it: a router or balancer forgets a connection on which nothing passes, and tells nobody. */
const KEEP_ALIVE_MS = 45_000;

/** The socket is the caller's once it is open. Until then an abort, like any failure, destroys it. */
export async function whileOpening(socket: Socket, opened: Promise<unknown>, signal: AbortSignal): Promise<Socket> {
  // An error between two of its owners must not end the process. The next one finds the socket closed.
  socket.on("error", () => {});
  try {
    await raceWithSignal(opened, signal);
    return socket.setNoDelay().setKeepAlive(true, KEEP_ALIVE_MS);
  } catch (error) {
    socket.destroy();
    throw error;
  }
}
