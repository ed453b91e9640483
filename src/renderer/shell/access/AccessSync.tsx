import { CheckError, isSameContext } from "@korvane/protocol";
import { useQueryClient } from "@tanstack/react-query";
import { isEqual } from "es-toolkit";
import { useEffect } from "react";
import { getErrorMessageText } from "../getErrorMessageText.ts";
import { HttpError, NetworkError } from "../http/apiErrors.ts";
import { type SessionScope, useSessionScope } from "../state/sessionScope.ts";
import { getAppState, useAppStateStore } from "../state/useAppStateStore.ts";
import { type AccessSyncFailureKind, type AccessSyncState, LOADING_ACCESS } from "./AccessSyncState.ts";
import { IDENTITY_ME_KEY, useAccessContextQuery } from "./accessContextQuery.ts";
import { reportAccessSyncFailure } from "./reportAccessSyncFailure.ts";

const reportedErrors = new WeakSet<Error>();

/** Keeps the app state's `access` in step with the identity service. */
export function AccessSync() {
  const scope = useSessionScope();
  const queryClient = useQueryClient();
  const { data, dataUpdatedAt, error, errorUpdatedAt, errorUpdateCount, isFetching } = useAccessContextQuery();

  // It has never loaded: the screen that says so stays during each new try, and the first failure stands for all.
  const failuresSinceStart = data ? 0 : errorUpdateCount;

  useEffect(() => {
    if (!scope) return queryClient.removeQueries({ queryKey: IDENTITY_ME_KEY });
    if (error) return writeAccess(failedAccess(scope, error));
    if (failuresSinceStart > 0) return;
    if (!data) return writeAccess(keptAccess(scope) ?? LOADING_ACCESS);
    writeAccess({
      status: "ready",
      context: data,
      lastSyncedAt: dataUpdatedAt,
      lastSyncError: null,
      syncFailureKind: null,
    });
  }, [scope, queryClient, data, dataUpdatedAt, error, failuresSinceStart]);

  useEffect(() => {
    if (!scope || !error || isFetching || failuresSinceStart > 1 || reportedErrors.has(error)) return;
    reportedErrors.add(error);
    const failure = { ...scope, failureKind: failureKindOf(error), occurrenceId: `access-${errorUpdatedAt}` };
    void reportAccessSyncFailure(error, failure);
  }, [scope, error, errorUpdatedAt, isFetching, failuresSinceStart]);

  return null;
}

function writeAccess(access: AccessSyncState): void {
  if (!isEqual(access, getAppState().access)) useAppStateStore.getState().setAccess(access);
}

function keptAccess(scope: SessionScope): AccessSyncState | null {
  const { access } = getAppState();
  return isSameContext(access.context, scope) ? access : null;
}

function failedAccess(scope: SessionScope, error: Error): AccessSyncState {
  return {
    ...(keptAccess(scope) ?? LOADING_ACCESS),
    status: "error",
    lastSyncError: getErrorMessageText(error).trim() || "Unknown access sync error",
    syncFailureKind: failureKindOf(error),
  };
}

function failureKindOf(error: Error): AccessSyncFailureKind {
  if (error instanceof CheckError) return "schema";
  if (error instanceof HttpError) return "http";
  return error instanceof NetworkError ? "network" : "unknown";
}
