/*
 * Sends requests to the agent and pairs each answer with the caller that waits for it. A public
 * method goes through `ask` to the tracker, which wraps the question in an envelope with a request
 * id and sends it. Incoming messages go to the same tracker, where `readAnswer` picks out the
 * answers and `settle` resolves or rejects the request. The public method then checks the result
 * against the schema of its own action.
 */
import {
  CheckError,
  check,
  checked,
  createRequestTracker,
  isPlainObject,
  type PendingRequest,
  type RequestTracker,
  type SupervisorAction,
  SupervisorRequestMessage,
  type SupervisorResult,
  SupervisorResultMessage,
  type SwitchContextInput,
  SwitchContextResult,
  type UnloadContextInput,
  UnloadContextResult,
  type UpdateTokenInput,
  UpdateTokenResult,
} from "@korvane/protocol";
import { AgentNotRunningError, AgentSilentError } from "#shared/agent/agentErrors.ts";
import type { HostSurroundings } from "../HostSurroundings.ts";
import type { AgentSupervisor } from "../process/AgentSupervisor.ts";

const TIMEOUT_MS = 30_000;

interface Question {
  action: SupervisorAction;
  params?: object;
}

/** Asks the agent to change the account and company it serves, or the token it serves them with. */
export class SupervisorClient {
  private readonly tracker: RequestTracker<Question, unknown, SupervisorAction>;
  private readonly stopListening: () => void;
  private isDisposed = false;

  constructor(
    supervisor: Pick<AgentSupervisor, "send" | "onMessage">,
    private readonly surroundings: Pick<HostSurroundings, "log" | "reporter">,
  ) {
    this.tracker = createRequestTracker({
      buildEnvelope: (requestId, question: Question) =>
        checked(SupervisorRequestMessage, { event: "supervisor.request", payload: { requestId, ...question } }),
      send: (envelope) => supervisor.send(envelope),
      // A null from `readAnswer` is passed on as it is, so a message that is no answer settles
      // nothing.
      parseResult: (message) => {
        const answer = this.readAnswer(message);
        return answer && { requestId: answer.requestId, settle: (request) => this.settle(request, answer) };
      },
      timeoutMs: TIMEOUT_MS,
      timeoutError: ({ meta: action }) => new AgentSilentError(`supervisor.${action} timed out after ${TIMEOUT_MS}ms`),
    });
    this.stopListening = supervisor.onMessage((message) => this.tracker.handleMessage(message));
  }

  async switchContext(params: SwitchContextInput): Promise<SwitchContextResult> {
    // The tracker hands back `unknown`. Only here is the result held against the action that was
    // asked, so an answer marked ok can still reject the caller.
    return checked(SwitchContextResult, await this.ask("switchContext", params));
  }

  async unloadContext(params?: UnloadContextInput): Promise<UnloadContextResult> {
    return checked(UnloadContextResult, await this.ask("unloadContext", params));
  }

  async updateToken(params: UpdateTokenInput): Promise<UpdateTokenResult> {
    return checked(UpdateTokenResult, await this.ask("updateToken", params));
  }

  /**
   * Rejects what is pending but leaves the client in use: later requests go out as before, unlike
   * after `dispose`.
   */
  cancelPending(message: string): void {
    this.tracker.rejectAll(new Error(message));
  }

  dispose(): void {
    this.isDisposed = true;
    this.tracker.rejectAll(disposedError());
    this.stopListening();
  }

  private ask(action: SupervisorAction, params: object | undefined): Promise<unknown> {
    // Nobody would hear the answer, though the agent might still act on the question.
    if (this.isDisposed) return Promise.reject(disposedError());
    // Without params the key is left out altogether instead of being sent as undefined. The action
    // is passed a second time as `meta`, from which `settle` and the time-out message name the
    // request.
    return this.tracker.request({ action, ...(params && { params }) }, action);
  }

  private readAnswer(message: unknown): SupervisorResult | null {
    // Other kinds of message arrive here too and are passed over quietly. Only one that calls
    // itself a result and then fails the schema is reported.
    if (!isPlainObject(message) || message.event !== "supervisor.result") return null;
    const answer = check(SupervisorResultMessage, message);
    if (answer.ok) return answer.value.payload;
    this.surroundings.reporter.report(new CheckError(answer.issues), {
      component: "agent",
      operation: "supervisor_rpc",
      stage: "supervisor_result",
      code: "SCHEMA_PARSE_FAILED",
      kind: "contract_failure",
      context: { schema: "SupervisorResultMessage", issues: answer.issues },
    });
    // A malformed answer settles nothing, so its request stays pending until the time-out rejects
    // it.
    return null;
  }

  private settle(
    { meta: action, resolve, reject }: PendingRequest<unknown, SupervisorAction>,
    answer: SupervisorResult,
  ) {
    if (answer.ok) return resolve(answer.result);
    const { code, message } = answer.error;
    this.surroundings.log.error(`[supervisor-client] ${action} failed:`, answer.error);
    // The code stands in the text for readers and on the error as a property for callers that
    // branch on it.
    reject(Object.assign(new Error(`supervisor.${action} failed [${code}]: ${message}`), { code }));
  }
}

function disposedError(): Error {
  return new AgentNotRunningError("SupervisorClient disposed");
}
