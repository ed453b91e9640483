import { once } from "node:events";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { WebSocket } from "ws";

const PATIENCE_MS = 30_000;

/** A line of one's own to a browser that was started with `--remote-debugging-port=0`. Waits until it listens. */
export async function openDevToolsPort(profileDir: string): Promise<WebSocket> {
  for (const deadline = performance.now() + PATIENCE_MS; ; await pause(100)) {
    try {
      // The file may be an earlier browser's, whose port nobody answers any more.
      const [port, path] = readFileSync(join(profileDir, "DevToolsActivePort"), "utf8").split("\n");
      const socket = new WebSocket(`ws://127.0.0.1:${port}${path}`, { perMessageDeflate: false });
      await once(socket, "open");
      return socket.on("error", () => {});
    } catch (error) {
      if (performance.now() > deadline) throw error;
    }
  }
}
