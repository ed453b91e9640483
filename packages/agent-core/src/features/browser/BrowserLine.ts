import { setTimeout as pause } from "node:timers/promises";
import {
  type BrowserBridgeConnect,
  BrowserBridgeEvent,
  type BrowserBridgeFailure,
  BrowserBridgePortAnswer,
  type BrowserCallName,
  type BrowserParams,
  type BrowserResult,
  BrowserToolAnswer,
  type BrowserToolCancel,
  BrowserToolRequest,
  browserCalls,
  check,
  checked,
  type RuntimeTarget,
} from "@korvane/protocol";
import type { Port } from "@korvane/shell/helper";
import type { ParentMessage } from "../../ground/surroundings/keepEarlyMessages.ts";
import type { MainLine } from "../../ground/surroundings/MainLine.ts";
import type { Surroundings } from "../../ground/surroundings/Surroundings.ts";

const RETRY_PAUSE_MS = 250;

export interface BrowserCall<Name extends BrowserCallName> {
  target: RuntimeTarget;
  tool: Name;
  params: BrowserParams<Name>;
}

export type AskBrowser = <Name extends BrowserCallName>(
  tool: Name,
  params: BrowserParams<Name>,
) => Promise<BrowserResult<Name>>;

export class BrowserCallError extends Error {
  override readonly name = "BrowserCallError";
  readonly code: string;

  constructor({ code, message }: BrowserBridgeFailure) {
    super(message);
    this.code = code;
  }
}

interface Waiter<Value> {
  resolve(value: Value): void;
  reject(reason: unknown): void;
}

interface LineServices {
  main: Pick<MainLine, "post" | "onMessage">;
  /** Closes the port when it aborts. */
  life: AbortSignal;
  surroundings: Pick<Surroundings, "newId">;
}

/** The port to the main process's browsers. It is asked for at the first call, and anew once refused or lost. */
export class BrowserLine {
  /** Hears of a browser that opens or has closed, whoever did it. */
  onEvent: (event: Pick<BrowserBridgeEvent, "name" | "data">) => void = () => {};
  #port: Port | undefined;
  readonly #awaitingPort = new Map<string, Waiter<Port>>();
  readonly #awaitingAnswer = new Map<string, Waiter<unknown>>();

  constructor(private readonly services: LineServices) {
    const { main, life } = services;
    main.onMessage((message) => this.#receivePort(message), life);
    life.addEventListener("abort", () => this.#port?.close());
  }

  /** The signal cancels the request, which then rejects with the signal's reason. */
  async call<Name extends BrowserCallName>(call: BrowserCall<Name>, signal: AbortSignal): Promise<BrowserResult<Name>> {
    signal.throwIfAborted();
    const requestId = this.services.surroundings.newId();
    const port = this.#port ?? (await this.#connect(requestId, signal));
    signal.throwIfAborted();
    port.postMessage(checked(BrowserToolRequest, { requestId, ...call }));
    try {
      return checked(browserCalls[call.tool].result, await waitIn(this.#awaitingAnswer, requestId, signal));
    } finally {
      if (signal.aborted) port.postMessage({ type: "cancel", requestId } satisfies BrowserToolCancel);
    }
  }

  /**
   * As `call`, but a browser that is still launching, or just ending, refuses before it has done anything. It is asked
   * again unless `beforeRetry` throws.
   */
  async callWhenUp<Name extends BrowserCallName>(
    call: BrowserCall<Name>,
    signal: AbortSignal,
    beforeRetry?: () => void,
  ): Promise<BrowserResult<Name>> {
    for (;;) {
      try {
        return await this.call(call, signal);
      } catch (error) {
        if (!(error instanceof BrowserCallError) || error.code !== "CDP_UNAVAILABLE") throw error;
        // What ends the pause by itself says only that it was aborted.
        await pause(RETRY_PAUSE_MS, undefined, { signal }).catch(() => signal.throwIfAborted());
        beforeRetry?.();
      }
    }
  }

  #connect(requestId: string, signal: AbortSignal): Promise<Port> {
    if (this.#awaitingPort.size === 0) {
      this.services.main.post({ type: "browser-mode:bridge:connect" } satisfies BrowserBridgeConnect);
    }
    return waitIn(this.#awaitingPort, requestId, signal);
  }

  #receivePort({ data, port }: ParentMessage): void {
    const answer = check(BrowserBridgePortAnswer, data);
    if (!answer.ok) return;
    if (!answer.value.ok) rejectAll(this.#awaitingPort, answer.value.error);
    // A call that was stopped while it waited for a port leaves its question behind, so two may be answered.
    else if (this.#port) port?.close();
    else if (port) this.#adopt(port);
  }

  #adopt(port: Port): void {
    this.#port = port;
    port.on("close", () => {
      this.#port = undefined;
      const message = "The connection to the browser was lost; the action may or may not have happened.";
      rejectAll(this.#awaitingAnswer, { code: "BRIDGE_CLOSED", message });
    });
    port.on("message", (message) => this.#receiveAnswer(message));
    port.start();
    for (const waiter of this.#awaitingPort.values()) waiter.resolve(port);
  }

  #receiveAnswer(message: unknown): void {
    const event = check(BrowserBridgeEvent, message);
    if (event.ok) this.onEvent(event.value);
    const answer = check(BrowserToolAnswer, message);
    if (!answer.ok) return;
    const waiter = this.#awaitingAnswer.get(answer.value.requestId);
    if (answer.value.ok) waiter?.resolve(answer.value.result);
    else waiter?.reject(new BrowserCallError(answer.value.error));
  }
}

function waitIn<Value>(waiters: Map<string, Waiter<Value>>, id: string, signal: AbortSignal): Promise<Value> {
  const giveUp = () => waiters.get(id)?.reject(signal.reason);
  return new Promise<Value>((resolve, reject) => {
    signal.throwIfAborted();
    waiters.set(id, { resolve, reject });
    signal.addEventListener("abort", giveUp);
  }).finally(() => {
    waiters.delete(id);
    signal.removeEventListener("abort", giveUp);
  });
}

function rejectAll<Value>(waiters: Map<string, Waiter<Value>>, failure: BrowserBridgeFailure): void {
  for (const waiter of waiters.values()) waiter.reject(new BrowserCallError(failure));
}
