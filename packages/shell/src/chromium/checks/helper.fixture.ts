/*
 * Echoes what comes through the port it is given, and on request sends a burst of numbers or
 * hangs.
 */
import { parentPort } from "../../helper.ts";

parentPort?.on("message", ({ port }) => {
  port?.on("close", () => parentPort?.postMessage("port closed"));
  port?.on("message", (message) => {
    if (message === "hang") {
      port.postMessage("hanging");
      for (;;);
    }
    if (!message?.burst) return port.postMessage(message);
    for (let index = 0; index < message.burst; index++) port.postMessage(index);
    // Each 𝄞 takes two UTF-16 units, and the leading x puts all of them at odd offsets.
    port.postMessage(`x${"𝄞".repeat(message.thenCharacters)}`);
  });
});
