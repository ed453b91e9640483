/*
 * Checks that a call which keeps retrying ends with the reason of its abort, not with a general
 * abort error. The fake port refuses the request as `CDP_UNAVAILABLE`, and the abort follows
 * during the pause before the next try.
 */
import { EventEmitter } from "node:events";
import type { Port } from "@korvane/shell/helper";
import { expect, test } from "vitest";
import type { ParentMessage } from "../../ground/surroundings/keepEarlyMessages.ts";
import { BrowserLine } from "./BrowserLine.ts";

test("whoever gives up on a browser that isn't up yet hears the reason for it", async () => {
  const gaveUp = new AbortController();
  const port = Object.assign(new EventEmitter(), {
    start() {},
    postMessage({ requestId }: { requestId: string }) {
      const error = { code: "CDP_UNAVAILABLE", message: "It is starting" };
      setImmediate(() => {
        port.emit("message", { requestId, ok: false, error });
        // One turn later, so that the refusal has reached `callWhenUp` and its pause has begun.
        setImmediate(() => gaveUp.abort(new Error("The browser closed")));
      });
    },
  });
  let receive: (message: ParentMessage) => void = () => {};
  const answer = { type: "browser-mode:bridge:port", ok: true };
  const line = new BrowserLine({
    main: {
      // Deferred, because `BrowserLine` registers its waiter after posting; an immediate answer
      // would find nobody waiting.
      post: () => setImmediate(() => receive({ data: answer, port: port as unknown as Port })),
      onMessage: (listener) => {
        receive = listener;
      },
    },
    life: new AbortController().signal,
    surroundings: { newId: () => "1" },
  });
  const call = { target: { kind: "direct" }, tool: "browser_tabs", params: {} } as const;
  await expect(line.callWhenUp(call, gaveUp.signal)).rejects.toThrow("The browser closed");
});
