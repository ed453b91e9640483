import type { AppContext, SwitchContextInput, UnloadContextInput, UpdateTokenInput } from "@korvane/protocol";
import type { PayloadOf } from "#shared/channels/channelContracts.ts";
import type { CompanySwitchDiagnostics } from "../../telemetry/failures/CompanySwitchDiagnostics.ts";
import type { IdentityClient } from "../identityClient.ts";
import type { PersistedSession } from "../stores/sessionFileStore.ts";

export type SessionEventChannel = "auth:changed" | "appContext:switch" | "auth:expired" | "auth:logout-complete";
export type SessionEvent = {
  [Name in SessionEventChannel]: [channel: Name, payload: PayloadOf<Name>];
}[SessionEventChannel];

export type Protection = <Result>(work: () => Promise<Result>) => Promise<Result>;

/** All that the session coordinator does to the world: to the identity service, the stores, the agent and the pages. */
export interface SessionOperations extends IdentityClient {
  readPersistedSession(): Promise<PersistedSession | null>;
  writePersistedSession(session: PersistedSession): Promise<void>;
  clearPersistedSession(): Promise<void>;
  readPersistedContext(): Promise<AppContext | null>;
  writePersistedContext(context: AppContext): Promise<void>;
  clearPersistedContext(): Promise<void>;

  /** Answers come from another process, and are checked by the coordinator. */
  switchAgentContext(input: SwitchContextInput): Promise<unknown>;
  unloadAgentContext(input: UnloadContextInput): Promise<unknown>;
  /** Rejects unless the agent has taken the token. */
  pushUtilityToken(update: UpdateTokenInput): Promise<void>;
  confirmAgentContextReady(): void;

  /** Rejects unless every store browser is known to be closed. */
  closeBrowserRuntimes(): Promise<void>;
  /** Until the returned function is called. */
  blockBrowserLaunches(): () => void;

  broadcastRenderer(...event: SessionEvent): Promise<void>;
  logEvent(name: string, fields?: Record<string, unknown>): void;
  onLogoutSucceeded(properties: { entry_source: "avatar_menu"; logout_result: "success" }): void;
  companySwitchDiagnostics: Pick<CompanySwitchDiagnostics, "begin">;

  runAuthWrite: Protection;
  /** Also runs what it protects one after another. */
  withDraftSaveProtection: Protection;
  now(): number;
}
