import type { Socket } from "node:net";
import { raceWithSignal } from "#shared/failures/raceWithSignal.ts";

/** The socket is the caller's once it is open. Until then an abort, like any failure, destroys it. */
export async function whileOpening(socket: Socket, opened: Promise<unknown>, signal: AbortSignal): Promise<Socket> {
  // An error between two of its owners must not end the process. The next one finds the socket closed.
  socket.on("error", () => {});
  try {
    await raceWithSignal(opened, signal);
    return socket.setNoDelay();
  } catch (error) {
    socket.destroy();
    throw error;
  }
}
