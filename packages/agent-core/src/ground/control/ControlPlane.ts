/*
 * Turns a control request from a window into an answer on the same port. The request is first read
 * just far enough to know whom to answer, then matched to a known operation, checked in full and
 * handed to its handler, whose result is checked as well. Refusals and failures travel as
 * exceptions to a single catch, which makes them error answers. Injected faults can drop, fail or
 * delay a request on the way.
 */
import { setTimeout } from "node:timers/promises";
import {
  type AgentControlError,
  AgentControlRequest,
  CheckError,
  type CheckedControlParams,
  ControlAction,
  type ControlActionOf,
  type ControlAnswer,
  type ControlErrorCode,
  ControlResource,
  check,
  checked,
  findControlOperation,
  openRecord,
  z,
} from "@korvane/protocol";
import type { WindowPort } from "../context/WindowPort.ts";
import { UnknownSessionError } from "../store/SessionTable.ts";
import type { Surroundings } from "../surroundings/Surroundings.ts";

export type ResourceHandlers<Resource extends ControlResource> = {
  /**
   * Each action is optional, so a resource can be served in part.
   */
  [Action in ControlActionOf<Resource>]?: (
    params: CheckedControlParams<Resource, Action>,
  ) => ControlAnswer<Resource, Action> | Promise<ControlAnswer<Resource, Action>>;
};

/** A pair without a handler is answered with "NOT_IMPLEMENTED". */
export type ControlHandlers = { [Resource in ControlResource]?: ResourceHandlers<Resource> };

/** Thrown by a handler that says no. */
export class ControlRefusal extends Error {
  constructor(
    readonly code: ControlErrorCode,
    message: string,
  ) {
    super(message);
  }
}

/** Without these an answer couldn't say whose it is. */
const Asked = openRecord({ requestId: z.string(), resource: ControlResource, action: ControlAction });
type Asked = z.infer<typeof Asked>;

/** Answers each control request once, on the port it came from. */
export class ControlPlane {
  constructor(
    private readonly handlers: ControlHandlers,
    private readonly surroundings: Surroundings,
  ) {}

  async serve(port: WindowPort, { payload }: { payload?: unknown }): Promise<void> {
    const asked = check(Asked, payload);
    // Nothing can be answered here, so the log is the only trace.
    if (!asked.ok) return this.surroundings.log.warn("unreadable control request", { windowId: port.windowId });
    const fault = this.surroundings.faults.takeForControl(`${asked.value.resource}.${asked.value.action}`);
    if (fault?.drop) return;
    try {
      if (fault?.error) throw new ControlRefusal(fault.error.code, fault.error.message);
      // Runs before the delay: a delayed request has already taken effect when its answer is held
      // back, whereas a dropped one never reaches its handler.
      const data = await this.#carryOut(asked.value, payload);
      if (fault?.delayMs) await setTimeout(fault.delayMs);
      // Still inside the try, so if posting this answer throws, an error answer is attempted
      // instead.
      port.answerControl({ ...asked.value, ok: true, data });
    } catch (error) {
      port.answerControl({ ...asked.value, ok: false, error: this.#errorOf(asked.value, error) });
    }
  }

  async #carryOut({ resource, action }: Asked, payload: unknown): Promise<unknown> {
    const operation = findControlOperation(resource, action);
    // Looked up before the full check, so an unknown pair gets this message and not a list of
    // issues.
    if (!operation) throw new ControlRefusal("INVALID_REQUEST", `${resource}.${action} is not supported`);
    const request = check(AgentControlRequest, payload);
    if (!request.ok) {
      // Issues at params and requestId together give "INVALID_REQUEST"; the params code needs
      // every issue to lie under params.
      const code = request.issues.every(({ path }) => path[0] === "params") ? "INVALID_PARAMS" : "INVALID_REQUEST";
      throw new ControlRefusal(code, new CheckError(request.issues).message);
    }
    // The pair is known only at run time, so the link between a handler and its params type is
    // lost here.
    const handlers: Partial<Record<ControlAction, (params: never) => unknown>> | undefined = this.handlers[resource];
    const handle = handlers?.[action];
    if (!handle) throw new ControlRefusal("NOT_IMPLEMENTED", `The agent can't do ${resource}.${action} yet`);
    // The request's check has made the params what this pair's handler takes.
    return checked(operation.answer, await handle(request.value.params as never));
  }

  /**
   * An unknown session is settled first: it isn't reported, and its message gets no code prefix,
   * even for a board resource.
   */
  #errorOf({ resource, action }: Asked, error: unknown): AgentControlError {
    if (error instanceof UnknownSessionError) return { code: "NOT_FOUND", message: error.message };
    const isRefusal = error instanceof ControlRefusal;
    // Refusals are ordinary answers. Anything else is reported with its details, while the window
    // gets only a general message.
    if (!isRefusal) this.surroundings.reportDefect(error);
    const { code, message } = isRefusal ? error : new ControlRefusal("INTERNAL_ERROR", `${resource}.${action} failed`);
    // The board pages see only the message.
    return { code, message: resource.startsWith("board") ? `${code}: ${message}` : message };
  }
}
