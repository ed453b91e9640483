import type { ParentPort, Port } from "@korvane/shell/helper";

export interface ParentMessage {
  data: unknown;
  port?: Port;
}

/** The agent's line to the main process. */
export interface ParentLine {
  post(message: unknown): void;
  /** The listener first gets what came before it. */
  listen(listener: (message: ParentMessage) => void): void;
}

/** The main process posts right after the fork, while the gateway is still being loaded. */
export function keepEarlyMessages(parent: ParentPort): ParentLine {
  const early: ParentMessage[] = [];
  let receive: (message: ParentMessage) => void = (message) => early.push(message);
  parent.on("message", (message) => receive(message));
  return {
    post: (message) => parent.postMessage(message),
    listen(listener) {
      receive = listener;
      for (const message of early.splice(0)) listener(message);
    },
  };
}
