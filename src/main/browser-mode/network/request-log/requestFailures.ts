import { causesOf } from "#shared/logging/summarizeError.ts";

/** A failure of the transport, without its message: that may hold an address. */
export interface RequestFailure {
  errorName: string;
  errorCode: string | null;
  timedOut: boolean;
}

const MAX_LEVELS = 5;

export function classifyRequestFailure(error: unknown, timedOut: boolean): RequestFailure {
  const errorCode = [error, ...causesOf(error)].slice(0, MAX_LEVELS).map(codeOf).find(Boolean) ?? null;
  return fitForLog({ errorName: error instanceof Error ? error.name : "Error", errorCode, timedOut });
}

export function fitForLog({ errorName, errorCode, timedOut }: RequestFailure): RequestFailure {
  return {
    errorName: /^[A-Za-z][A-Za-z0-9]{0,63}$/.test(errorName) ? errorName : "Error",
    errorCode: isCode(errorCode) ? errorCode.toUpperCase() : null,
    timedOut,
  };
}

export function describeRequestFailure({ errorName, errorCode, timedOut }: RequestFailure): string {
  if (timedOut) return "timeout";
  return errorCode ? `${errorName} (${errorCode})` : errorName;
}

function codeOf(error: unknown): string | undefined {
  const { code } = Object(error);
  if (isCode(code)) return code;
  return error instanceof Error ? /^net::(ERR_[A-Z0-9_]{1,60})$/.exec(error.message)?.[1] : undefined;
}

function isCode(value: unknown): value is string {
  return typeof value === "string" && /^[A-Za-z]\w{0,63}$/.test(value);
}
