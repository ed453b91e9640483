import type { ParentPort } from "../../api/parentPort.ts";

/** Echoes on its line and on every port. A port that is asked to "flood" gets 10,000 numbers with 20 MB in between. */
export function runHelper(parent: ParentPort): void {
  parent.on("message", ({ data, port }) => {
    if (!port) return parent.postMessage({ echo: data });
    port.on("close", () => parent.postMessage("port closed"));
    port.on("message", (message) => {
      if (message !== "flood") return port.postMessage({ echo: message });
      for (let count = 0; count < 10_000; count++) {
        if (count === 5_000) port.postMessage("好".repeat(1_000_000) + "x".repeat(19_000_000));
        port.postMessage(count);
      }
    });
  });
}
