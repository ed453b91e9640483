/*
 * Gives the page two objects through the shell: `api`, whose members cover plain values, calls,
 * callbacks, a thrown error and a port, and `second`, a mere constant.
 */
import type { BridgeShell, Port } from "../../bridge.ts";

function createApi({ request, send, listen, getFilePath, platform }: BridgeShell) {
  // Listening starts with the bridge, so a port that arrives before the page calls `openPort`
  // isn't lost. Only the first port counts, and without one `openPort` stays pending.
  const port = new Promise<Port>((resolve) => listen("port", (_payload, given) => given && resolve(given)));
  return {
    platform,
    request,
    send,
    getFilePath,
    maths: { sum: (a: number, b: number) => a + b },
    onNews: (listener: (news: unknown) => void) => listen("news", listener),
    mapWith: (options: { values: number[]; map(value: number): number }) => options.values.map((n) => options.map(n)),
    refuse() {
      throw Object.assign(new Error("Not now"), { code: "BUSY" });
    },
    log: (line: string) => console.warn(line),
    async openPort(onMessage: (message: unknown) => void, onClose: () => void) {
      const opened = await port;
      opened.on("message", onMessage);
      opened.on("close", onClose);
      return (message: unknown) => opened.postMessage(message);
    },
  };
}

export type Api = ReturnType<typeof createApi>;

export default function bridge(shell: BridgeShell): void {
  shell.expose("api", createApi(shell));
  shell.expose("second", { answer: 42 });
}
