/*
 * Serves the requests that the agent sends to the main process. Each message is checked against
 * the request schema, and one that doesn't fit is ignored. `answer` runs the one action supported
 * here, `ensureFreshSession`, and turns what it throws into a refusal with the same request id.
 * The listener then checks the answer and sends it back.
 */
import {
  type AuthSnapshot,
  check,
  checked,
  type EnsureFreshSessionInput,
  SupervisorError,
  type SupervisorRequest,
  SupervisorRequestMessage,
  type SupervisorResult,
  SupervisorResultMessage,
} from "@korvane/protocol";
import { errorMessage } from "#shared/errorMessage.ts";
import { errorName } from "#shared/errorName.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import type { AgentSupervisor } from "../process/AgentSupervisor.ts";

/** All that the agent may ask of the main process. */
export interface MainSupervisorIpcSurface {
  ensureFreshSession?(params?: EnsureFreshSessionInput): Promise<AuthSnapshot>;
}

/** Answers the agent's requests until the returned function is called. */
export function handleAgentSupervisorRequest(
  supervisor: Pick<AgentSupervisor, "send" | "onMessage">,
  surface: MainSupervisorIpcSurface,
  log: Logger,
): () => void {
  return supervisor.onMessage(async (message) => {
    const request = check(SupervisorRequestMessage, message);
    if (!request.ok) return;
    const payload = await answer(request.value.payload, surface, log);
    // `answer` has already turned a failed action into a refusal, so this catches an answer that
    // breaks the schema or can't be sent. Uncaught, it would be an unhandled rejection of the
    // async listener.
    try {
      supervisor.send(checked(SupervisorResultMessage, { event: "supervisor.result", payload }));
    } catch (error) {
      log.error("[main-supervisor-ipc] send failed", { requestId: payload.requestId, error: errorMessage(error) });
    }
  });
}

async function answer(
  request: SupervisorRequest,
  surface: MainSupervisorIpcSurface,
  log: Logger,
): Promise<SupervisorResult> {
  const { action, requestId } = request;
  try {
    if (request.action !== "ensureFreshSession") throw new Error(`${action} is unavailable from utility-to-main IPC`);
    if (!surface.ensureFreshSession) throw new Error("ensureFreshSession is unavailable in the main runtime");
    // The nulls are for the log entry alone; the surface gets `request.params` as it came, even
    // when undefined.
    const { reason = null, forceRefresh = null, minValidForMs = null } = request.params ?? {};
    const details = { source: "utility-supervisor-ipc", requestId, reason, forceRefresh, minValidForMs };
    log.info("[auth] auth.ensure_fresh_session.requested", details);
    // The await has to stay inside the `try`: it brings a rejected refresh to the `catch`. The
    // result is kept out of the log because a snapshot can hold an access token.
    return { requestId, ok: true, result: await surface.ensureFreshSession(request.params) };
  } catch (cause) {
    const error = toSupervisorError(cause);
    log.error("[main-supervisor-ipc] request failed", { action, requestId, code: error.code, stage: error.stage });
    return { requestId, ok: false, error };
  }
}

function toSupervisorError(cause: unknown): SupervisorError {
  // A cause that already has the shape of a `SupervisorError` keeps its own code and stage.
  // Anything else gets the general code below.
  const given = check(SupervisorError, cause);
  if (given.ok) return given.value;
  // An answer with a blank message fails its check, and the agent would wait for its time-out.
  const message = errorMessage(cause).trim() || errorName(cause);
  return { code: "UNSUPPORTED_OPERATION_IN_STATE", stage: "ipc", message };
}
