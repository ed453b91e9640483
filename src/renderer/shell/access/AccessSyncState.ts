import type { AccessContext } from "./AccessContext.ts";

export type AccessSyncFailureKind = "network" | "http" | "schema" | "unknown";

export interface AccessSyncState {
  status: "idle" | "loading" | "ready" | "error";
  /** After a failure, the last good context of the same account and company, if there was one. */
  context: AccessContext | null;
  lastSyncedAt: number | null;
  lastSyncError: string | null;
  syncFailureKind?: AccessSyncFailureKind | null;
}

export const IDLE_ACCESS: AccessSyncState = { status: "idle", context: null, lastSyncedAt: null, lastSyncError: null };
export const LOADING_ACCESS: AccessSyncState = { ...IDLE_ACCESS, status: "loading", syncFailureKind: null };
