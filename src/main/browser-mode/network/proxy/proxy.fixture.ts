/*
 * Starts a server on loopback for one test and gives back its port, which the system picks when 0
 * is asked for.
 */
import { once } from "node:events";
import type { AddressInfo, Server, Socket } from "node:net";
import { onTestFinished } from "vitest";

export async function listenUntilTestEnds(server: Server, port = 0): Promise<number> {
  const sockets: Socket[] = [];
  server.on("connection", (socket) => sockets.push(socket.on("error", () => {})));
  onTestFinished(() => {
    // Closing refuses new connections but waits for open ones, so the loop ends those.
    server.close();
    for (const socket of sockets) socket.destroy();
  });
  await once(server.listen(port, "127.0.0.1"), "listening");
  return (server.address() as AddressInfo).port;
}
