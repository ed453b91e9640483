import {
  type Check,
  type ControlActionOf,
  type ControlCall,
  type ControlResource,
  keepingRecord,
  taggedBy,
  z,
} from "@korvane/protocol";
import { annotateError } from "./errorObservations.ts";
import { parseWithContract } from "./parseWithContract.ts";

const ControlOutcome = taggedBy("ok", [
  keepingRecord({ ok: z.literal(true), data: z.unknown().optional() }),
  keepingRecord({ ok: z.literal(false), error: keepingRecord({ code: z.string().optional(), message: z.string() }) }),
]);

/** Asks the agent and resolves with its checked data. A refusal becomes an error with the agent's `code`. */
export async function callAgentControl<
  Resource extends ControlResource,
  Action extends ControlActionOf<Resource>,
  Data,
>(
  request: ControlCall<Resource, Action>,
  record: Check<Data>,
  schemaName: string,
  createError = (code: string, message: string): Error => Object.assign(new Error(message), { code }),
): Promise<Data> {
  const context = { source: "agent_control", resource: request.resource, action: request.action };
  const answer = await window.agentAPI.control(request).catch((error: unknown) => {
    annotateError(error, { stage: "request", context });
    throw error;
  });
  const outcome = parseWithContract(ControlOutcome, answer, "AgentControlResponse", context);
  if (outcome.ok) return parseWithContract(record, outcome.data, schemaName, context);

  const { code, message } = outcome.error;
  const error = createError(code ?? "UNKNOWN", message);
  annotateError(error, {
    code: code ?? "CONTROL_FAILED",
    stage: "response",
    context: { ...context, businessCode: code, controlError: outcome.error },
  });
  throw error;
}
