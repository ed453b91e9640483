/*
 * Runs the agent on the line to its parent process. `start` opens the HTTP listener, reports its
 * address and readiness, and only then takes messages, which `#receive` sorts by their shape.
 * Requests and window ports go to the `ContextSupervisor`, and what matches none of the known
 * shapes goes to `MainLine`. Once `#hasEnded` is set it stays set, and later messages are dropped.
 */
import {
  check,
  checked,
  HttpListenerMessage,
  ReadyMessage,
  RendererPortMessage,
  ShutdownMessage,
  type SupervisorRequest,
  SupervisorRequestMessage,
  SupervisorResultMessage,
} from "@korvane/protocol";
import type { StandIns } from "../features/StandIns.ts";
import type { ParentLine, ParentMessage } from "../ground/surroundings/keepEarlyMessages.ts";
import { MainLine } from "../ground/surroundings/MainLine.ts";
import type { Surroundings } from "../ground/surroundings/Surroundings.ts";
import { ContextSupervisor } from "./ContextSupervisor.ts";
import { type HttpListener, openHttpListener } from "./openHttpListener.ts";

/** The agent as the main process sees it: its start, the messages of their line, and its end. */
export class AgentProcess {
  readonly #main: MainLine;
  readonly #supervisor: ContextSupervisor;
  #listener: HttpListener | undefined;
  #hasEnded = false;

  constructor(
    private readonly parent: ParentLine,
    private readonly surroundings: Surroundings,
    standIns: StandIns | undefined,
  ) {
    this.#main = new MainLine(parent, surroundings);
    this.#supervisor = new ContextSupervisor(this.#main, surroundings, standIns);
  }

  async start(): Promise<void> {
    const { settings, faults, log, exit } = this.surroundings;
    // "exit:7" ends the process with code 7 before anything is opened.
    if (settings.faults?.startsWith("exit:")) return exit(Number(settings.faults.slice("exit:".length)));
    this.#listener = await openHttpListener(settings.bearerToken, faults);
    const { host, port, close } = this.#listener;
    // The agent may have been ended during the await, when `abandon` had no listener to close yet,
    // so it is closed here.
    if (this.#hasEnded) return close();
    if (settings.faults !== "never-ready") {
      this.parent.post(checked(HttpListenerMessage, { type: "http.listener", host, port }));
      this.parent.post(checked(ReadyMessage, { type: "ready", agentVersion: settings.version }));
      log.info("ready", { version: settings.version, pid: process.pid });
    }
    // Runs even for "never-ready": such an agent announces nothing but still takes messages.
    this.parent.listen((message) => this.#receive(message));
  }

  /** Ends the runs as interrupted and closes the store. */
  close(): void {
    if (this.#hasEnded) return;
    this.#supervisor.close();
    this.abandon();
  }

  /** Stops without another write, as a kill would: the next start settles what was running. */
  abandon(): void {
    // Set first, so a message that comes in during the teardown is ignored.
    this.#hasEnded = true;
    this.#listener?.close();
    this.#supervisor.abandon();
    this.#main.close();
  }

  #receive({ data, port }: ParentMessage): void {
    // A hanging agent drops a shutdown as well, so only a kill or an exit from elsewhere ends it.
    if (this.#hasEnded || this.surroundings.faults.isHanging) return;
    const request = check(SupervisorRequestMessage, data);
    const window = check(RendererPortMessage, data);
    if (request.ok) this.#answer(request.value.payload);
    else if (window.ok && port) this.#supervisor.attachPort(window.value, port);
    else if (check(ShutdownMessage, data).ok) this.#shutDown();
    else this.#main.receive({ data, port });
  }

  #answer(request: SupervisorRequest): void {
    const { requestId, action } = request;
    // A played answer replaces the real work: the supervisor isn't asked, and its state stays as
    // it was.
    const result = this.surroundings.faults.takeForSupervisor(action) ?? this.#supervisor.serve(request);
    const error = {
      code: "UNSUPPORTED_OPERATION_IN_STATE",
      stage: "ipc",
      message: `The agent doesn't serve ${action}`,
    };
    const payload = result ? { requestId, ok: true, result } : { requestId, ok: false, error };
    this.parent.post(checked(SupervisorResultMessage, { event: "supervisor.result", payload }));
  }

  #shutDown(): void {
    this.close();
    this.surroundings.log.info("shut down");
    // Gives the runs' last events the time to leave the process.
    setTimeout(() => this.surroundings.exit(0), 20);
  }
}
