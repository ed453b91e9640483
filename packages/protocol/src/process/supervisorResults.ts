/*
 * Checks what the supervisor reports back: its context state, the outcome of each operation, and
 * the session snapshot. Operation outcomes are told apart by `status`, and most of their variants
 * reuse the same `operationId`, `AppContext` and `SupervisorError` checks. `SupervisorResult` then
 * puts any of them under `ok: true`, or a bare error under `ok: false`, together with the id of
 * the request it answers.
 */
import { AppContext } from "../appContext.ts";
import {
  dateTime,
  nonBlankText,
  nonEmptyText,
  nonNegativeInteger,
  oneOf,
  openRecord,
  strictRecord,
  taggedBy,
} from "../checkKit.ts";
import * as z from "../z.ts";

export const ContextPhase = z.enum(["unloaded", "preparing", "draining", "switching", "ready"]);
export type ContextPhase = z.infer<typeof ContextPhase>;

export const ContextErrorCode = z.enum([
  "INVALID_CONTEXT",
  "NO_ACTIVE_CONTEXT",
  "CONTEXT_SWITCH_IN_PROGRESS",
  "CONTEXT_LOAD_FAILED",
  "CONTEXT_UNLOAD_FAILED",
  "CONTEXT_SWITCH_ADMISSION_FAILED",
  "ACTIVE_REQUEST_ABORTED",
  "UNSUPPORTED_OPERATION_IN_STATE",
]);
export type ContextErrorCode = z.infer<typeof ContextErrorCode>;

export const SupervisorError = strictRecord({ code: ContextErrorCode, stage: nonBlankText, message: nonBlankText });
export type SupervisorError = z.infer<typeof SupervisorError>;

/**
 * Only `phase` is required. `lastError` is the ordinary error plus the time `at`, which errors
 * inside results don't carry.
 */
export const AgentContextState = strictRecord({
  phase: ContextPhase,
  currentContext: AppContext.optional(),
  pendingContext: AppContext.optional(),
  activeOperationId: nonBlankText.optional(),
  lastError: SupervisorError.extend({ at: dateTime }).optional(),
});
export type AgentContextState = z.infer<typeof AgentContextState>;

const operationId = nonBlankText;
/**
 * Shared by the switch, unload and token results, so a change to it alters all three.
 */
const failedOperation = strictRecord({ operationId, status: z.literal("failed"), error: SupervisorError });

/**
 * A `confirmation_required` result with both counts at 0 is refused, while 0 sessions and 1
 * install job pass. `rolled_back` needs an error as well as both contexts, so it can't be sent
 * without a cause.
 */
export const SwitchContextResult = taggedBy("status", [
  strictRecord({ operationId, status: z.literal("switched"), context: AppContext }),
  strictRecord({ operationId, status: z.literal("noop"), context: AppContext }),
  strictRecord({
    operationId,
    status: z.literal("confirmation_required"),
    currentContext: AppContext,
    targetContext: AppContext,
    runningSessionCount: nonNegativeInteger,
    runningInstallJobCount: nonNegativeInteger,
  }).refine(
    (result) => result.runningSessionCount > 0 || result.runningInstallJobCount > 0,
    "At least one running operation is required for confirmation",
  ),
  failedOperation,
  strictRecord({
    operationId,
    status: z.literal("rolled_back"),
    attemptedContext: AppContext,
    restoredContext: AppContext,
    error: SupervisorError,
  }),
]);
export type SwitchContextResult = z.infer<typeof SwitchContextResult>;

/**
 * `noop` carries no context here, whereas the `noop` of a switch must name one.
 */
export const UnloadContextResult = taggedBy("status", [
  strictRecord({ operationId, status: z.literal("unloaded") }),
  strictRecord({ operationId, status: z.literal("noop") }),
  failedOperation,
]);
export type UnloadContextResult = z.infer<typeof UnloadContextResult>;

export const UpdateTokenResult = taggedBy("status", [
  strictRecord({ operationId, status: z.literal("updated") }),
  failedOperation,
]);
export type UpdateTokenResult = z.infer<typeof UpdateTokenResult>;

export const AuthSnapshot = strictRecord({
  status: z.enum(["anonymous", "authenticated", "refreshing", "expired"]),
  accessToken: nonEmptyText.nullable(),
});
export type AuthSnapshot = z.infer<typeof AuthSnapshot>;

/**
 * `ok: true` can still hold an operation whose `status` is `failed`; `ok: false` is for an error
 * without an `operationId`. The result doesn't name its action, and a failed switch looks just
 * like a failed unload, so the receiver has to go by `requestId`.
 */
export const SupervisorResult = taggedBy("ok", [
  strictRecord({
    requestId: nonBlankText,
    ok: z.literal(true),
    result: oneOf([AgentContextState, SwitchContextResult, UnloadContextResult, UpdateTokenResult, AuthSnapshot]),
  }),
  strictRecord({ requestId: nonBlankText, ok: z.literal(false), error: SupervisorError }),
]);
export type SupervisorResult = z.infer<typeof SupervisorResult>;

export const SupervisorResultMessage = openRecord({ event: z.literal("supervisor.result"), payload: SupervisorResult });
export type SupervisorResultMessage = z.infer<typeof SupervisorResultMessage>;
