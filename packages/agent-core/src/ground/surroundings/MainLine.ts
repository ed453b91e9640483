/*
 * Carries messages between the agent and its parent process. The records built here are checked
 * against their schemas and then posted. Incoming messages enter through receive, which offers
 * them to the open session questions, then to the authorizations, and last to the listeners. This
 * class doesn't subscribe to the parent line itself, so its owner has to pass each message to
 * receive.
 */
import {
  AuthSnapshot,
  check,
  checked,
  createRequestTracker,
  type EnsureFreshSessionInput,
  type RequestTracker,
  type SupervisorEvent,
  SupervisorEventMessage,
  SupervisorRequestMessage,
  SupervisorResultMessage,
} from "@korvane/protocol";
import {
  AgentTelemetryMessage,
  parseTelemetryEvent,
  type TelemetryEventName,
  type TelemetryEventProperties,
} from "@korvane/protocol/telemetry";
import { AuthorizationLine } from "./AuthorizationLine.ts";
import type { ParentLine, ParentMessage } from "./keepEarlyMessages.ts";
import type { Surroundings } from "./Surroundings.ts";

const ANSWER_LIMIT_MS = 30_000;

/** What the agent tells and asks the main process of its own accord. */
export class MainLine {
  /**
   * The arrow function looks up the parent line only when something is posted, so this field may
   * be set before the constructor's parameters are.
   */
  readonly authorizations = new AuthorizationLine((message) => this.post(message));
  readonly #listeners = new Set<(message: ParentMessage) => void>();
  readonly #sessionQuestions: RequestTracker<EnsureFreshSessionInput, string | null, undefined>;

  constructor(
    private readonly parent: ParentLine,
    private readonly surroundings: Pick<Surroundings, "newId" | "reportDefect">,
  ) {
    this.#sessionQuestions = createRequestTracker({
      generateId: surroundings.newId,
      buildEnvelope: (requestId, params) =>
        checked(SupervisorRequestMessage, {
          event: "supervisor.request",
          payload: { action: "ensureFreshSession", requestId, params },
        }),
      send: (message) => parent.post(message),
      parseResult(message) {
        // A message that is no supervisor result gives null, and receive then offers it to the
        // next taker.
        const answer = check(SupervisorResultMessage, message);
        if (!answer.ok) return null;
        const { payload } = answer.value;
        // For a refusal the checked value is false, which is no snapshot. A refused question
        // therefore resolves with null, as one without a token does, and doesn't reject.
        const session = check(AuthSnapshot, payload.ok && payload.result);
        const token = session.ok ? session.value.accessToken : null;
        return { requestId: payload.requestId, settle: ({ resolve }) => resolve(token) };
      },
      timeoutMs: ANSWER_LIMIT_MS,
      timeoutError: () => new Error("The application did not say who is signed in"),
    });
  }

  /** For a record that has passed its check. */
  post(message: unknown): void {
    this.parent.post(message);
  }

  announce(payload: SupervisorEvent): void {
    this.post(checked(SupervisorEventMessage, { event: "supervisor.event", payload }));
  }

  /** A wrong event is our bug, and must not fail the work that it tells of. */
  track<Name extends TelemetryEventName>(name: Name, given: TelemetryEventProperties<Name>): void {
    // Checking and posting both stand inside the try. A latency_ms of -1, for example, fails the
    // check, so nothing is posted and the caller goes on.
    try {
      const properties = parseTelemetryEvent(name, given);
      this.post(checked(AgentTelemetryMessage, { type: "telemetry:track", event_name: name, properties }));
    } catch (error) {
      this.surroundings.reportDefect(error);
    }
  }

  /** The access token, or null when the main process has none to give. */
  ensureFreshSession(params: EnsureFreshSessionInput): Promise<string | null> {
    // Rejects when no answer comes within ANSWER_LIMIT_MS or when the line closes, so a caller
    // must be ready for both.
    return this.#sessionQuestions.request(params);
  }

  /** Hears what the process itself has no use for, until the signal aborts. */
  onMessage(listener: (message: ParentMessage) => void, signal: AbortSignal): void {
    // A signal that has already aborted fires no further event, so without this line the listener
    // would never be removed.
    if (signal.aborted) return;
    this.#listeners.add(listener);
    signal.addEventListener("abort", () => this.#listeners.delete(listener));
  }

  receive(message: ParentMessage): void {
    // An answer or a callback stops here. A callback counts as received even when nobody claims
    // it, because the authorizations keep it.
    if (this.#sessionQuestions.handleMessage(message.data) || this.authorizations.receive(message.data)) return;
    // Goes through a copy, so listeners may come and go meanwhile. One removed during the round is
    // still called in it; one added waits for the next message.
    for (const listener of [...this.#listeners]) listener(message);
  }

  /**
   * Spares the askers the rest of their time limit. Listeners stay until their own signals abort.
   */
  close(): void {
    this.#sessionQuestions.rejectAll(new Error("The agent is ending"));
  }
}
