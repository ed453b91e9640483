import { isPlainObject } from "@korvane/protocol";
import { ListenerSet } from "#shared/ListenerSet.ts";
import { HttpError } from "./apiErrors.ts";

export const FORCED_LOGOUT_CODES = [
  "MEMBER_NOT_FOUND",
  "ACCOUNT_SUSPENDED",
  "WORKSPACE_SUSPENDED",
  "ACCOUNT_NOT_FOUND",
] as const;

/** A service says that the account, the member or the company is gone or suspended. */
export interface ForcedLogoutEvent {
  code: (typeof FORCED_LOGOUT_CODES)[number];
  message: string | null;
  status: number;
}

const listeners = new ListenerSet<[ForcedLogoutEvent]>((error) => console.error("[forced-logout]", error));

export function onForcedLogout(listener: (event: ForcedLogoutEvent) => void): () => void {
  return listeners.add(listener);
}

/** Tells the listeners when the error is such a word from a service. */
export function checkForForcedLogout(error: unknown): void {
  if (!(error instanceof HttpError) || !isPlainObject(error.responseData)) return;
  const body = error.responseData;
  const given = trimmedText(body.error) ?? trimmedText(body.code);
  const code = FORCED_LOGOUT_CODES.find((candidate) => candidate === given);
  if (code) listeners.emit({ code, message: trimmedText(body.message), status: error.status });
}

function trimmedText(value: unknown): string | null {
  return (typeof value === "string" && value.trim()) || null;
}
