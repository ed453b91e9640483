import { EventEmitter } from "node:events";
import type { Port } from "@korvane/shell/helper";
import { AgentDriver } from "./AgentDriver.ts";
import { agentInThisProcess, type TestAgentOptions } from "./agentInThisProcess.ts";

export interface TestAgent extends AgentDriver {
  /** The code with which the agent ended itself. */
  exited: Promise<number>;
  /** Ends it without a last write. Throws the first bug that it met. */
  kill(): void;
}

/** An agent without shell or fork, with the main process's end of its line in hand. */
export function createTestAgent(options: TestAgentOptions): TestAgent {
  const [toAgent, toMain, life] = [new EventEmitter(), new EventEmitter(), new EventEmitter()];
  const exited = new Promise<number>((resolve) => life.once("exit", resolve));
  const { script, kill } = agentInThisProcess({ ...options, onExit: (code) => life.emit("exit", code) });
  const driver = new AgentDriver(
    {
      on: (event, listener) => toMain.on(event, listener),
      postMessage: (data, port) => emitLater(toAgent, "message", { data: structuredClone(data), port }),
    },
    createChannel,
  );
  void script(endOf(toAgent, toMain));
  return Object.assign(driver, { exited, kill });
}

function createChannel(): [Port, Port] {
  const [one, other] = [new EventEmitter(), new EventEmitter()];
  return [endOf(one, other), endOf(other, one)];
}

function endOf(own: EventEmitter, other: EventEmitter) {
  let isClosed = false;
  return {
    on: own.on.bind(own),
    off: own.off.bind(own),
    start() {},
    postMessage(data: unknown) {
      if (!isClosed) emitLater(other, "message", structuredClone(data));
    },
    close() {
      isClosed = true;
      own.removeAllListeners();
      emitLater(other, "close");
    },
  };
}

function emitLater(emitter: EventEmitter, event: string, value?: unknown): void {
  setImmediate(() => emitter.emit(event, value));
}
