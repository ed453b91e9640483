import { CheckError } from "@korvane/protocol";
import { CANCELLATION_NAMES } from "../http/apiErrors.ts";
import { errorChain, observationOf } from "./errorObservations.ts";

export const UNCLASSIFIED_CODE = "OPERATION_FAILED";

const EXPECTED_CODES = [
  "401",
  "403",
  "SESSION_EXPIRED",
  "AUTH_REQUIRED",
  "UNAUTHORIZED",
  "FORBIDDEN",
  "PERMISSION_DENIED",
  "NOT_FOUND",
  "CANCELLED",
  "CONTEXT_CHANGED",
];

/** An expected failure is part of ordinary use, and no matter for an error report. Deeper causes have the last word. */
export function classifyOperationError(error: unknown) {
  const chain = errorChain(error);
  const context: Record<string, unknown> = {};
  let code = UNCLASSIFIED_CODE;
  for (const link of chain) {
    if (typeof link.status === "number") context.httpStatus = link.status;
    if (ownCodeOf(link) !== undefined) context.businessCode = link.code;
    if (link.kind === "auth-refresh") context.refreshOutcome = "failed";
    if (link.message === "SESSION_EXPIRED") context.refreshOutcome = "session_expired";
    code = codeOf(link) ?? code;
  }

  const refreshFailed = context.refreshOutcome === "failed";
  const expected = chain.some(isExpected) || (!refreshFailed && chain.some(isRefusedInput));
  if (!refreshFailed) return { expected, code, context };
  return { expected, code: "AUTH_REFRESH_FAILED", context: { ...context, refreshFailureCode: code } };
}

function ownCodeOf({ code }: Record<string, unknown>): string | undefined {
  return typeof code === "string" || typeof code === "number" ? String(code) : undefined;
}

function codeOf(link: Record<string, unknown>): string | undefined {
  if (link.kind === "network") return typeof link.code === "string" ? link.code : "NETWORK_FAILED";
  if (link.kind === "auth-refresh") return "AUTH_REFRESH_FAILED";
  if (link.kind === "http" && typeof link.status === "number") return `HTTP_${link.status}`;
  return ownCodeOf(link);
}

function isExpected(link: Record<string, unknown>): boolean {
  const isCancellation = link.kind === "cancelled" || CANCELLATION_NAMES.includes(link.name);
  const isRefusal = link.status === 401 || link.status === 403 || link.message === "SESSION_EXPIRED";
  return isCancellation || isRefusal || EXPECTED_CODES.includes(ownCodeOf(link) ?? "");
}

/** A failed check that names no contract was a check of the user's input, not of a service's answer. */
function isRefusedInput(link: Record<string, unknown>): boolean {
  return (link instanceof CheckError || link.name === "ZodError") && !observationOf(link)?.details.context?.schema;
}
