/*
 * Exposes `probe` to the page: its requests and sends go straight to the shell, and a port
 * arriving on "port" is kept for the page to post to, close and read back.
 */
import type { BridgeScript, Port } from "../../bridge.ts";

const bridge: BridgeScript = (shell) => {
  // Shared by successive ports: a new one replaces `port`, but its messages append here.
  const received: unknown[] = [];
  let port: Port | undefined;
  shell.listen("port", (_payload, arrived) => {
    port = arrived;
    port?.on("message", (data) => received.push(data));
    port?.on("close", () => received.push("closed"));
  });
  shell.expose("probe", {
    platform: () => shell.platform,
    ask: shell.request,
    tell: shell.send,
    onNews: (listener: (payload: unknown) => void) => shell.listen("news", listener),
    port: {
      post: (data: unknown) => port?.postMessage(data),
      close: () => port?.close(),
      /** Long texts are given by their length. */
      outline: () => received.map((data) => (typeof data === "string" && data.length > 100 ? `${data.length}` : data)),
    },
  });
};

export default bridge;
