import type { ParentPort } from "../api/parentPort.ts";
import { ParentConnection } from "./ParentConnection.ts";

/**
 * Ends the name under which a helper is started. Other programs fork with a channel too (test runners do), and
 * a helper's environment and arguments are its caller's, so the name is the only place for a mark.
 */
export const HELPER_MARK = " (shell helper)";

/** Gives null in a process that the shell did not start. A helper ends when its main process is gone. */
export function connectToParent(self: NodeJS.Process): ParentPort | null {
  if (!self.send || !self.argv0.endsWith(HELPER_MARK)) return null;
  self.on("disconnect", () => self.exit(0));
  // A terminal sends these to the whole process group. The main process quits on them, and ends its helpers in order.
  for (const signal of ["SIGINT", "SIGHUP"]) self.on(signal, () => {});
  // The main process may have gone while this one was still loading.
  if (!self.connected) self.exit(0);
  // A helper that never listens ends when its work is done, like any script.
  self.channel?.unref();
  return new ParentConnection({
    // A write fails only when the main process is gone, and then "disconnect" follows.
    deliver: (line) => self.send?.(line, undefined, undefined, () => {}),
    listen: (receive) => {
      self.on("message", (line) => receive(String(line)));
      self.channel?.ref();
    },
  });
}
