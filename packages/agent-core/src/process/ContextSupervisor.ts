/*
 * Answers the main process's requests about which account and company is loaded, and hands window
 * ports to the `ServedContext` in service. A switch opens the target's store first, then closes
 * the old context, then loads the new one, and tries to restore the old one if that load fails.
 * Announcements read `#served` at the moment they are made, so each has to come after the change
 * that it reports. A failure is returned to the asker and also kept as `#lastError`.
 */
import { isDamage } from "@korvane/db";
import {
  type AgentContextState,
  type AppContext,
  type ContextErrorCode,
  type ContextLifecycleEvent,
  isSameContext,
  type RendererPortMessage,
  type SupervisorError,
  type SupervisorRequest,
  type SwitchContextInput,
  type SwitchContextResult,
  type UnloadContextResult,
  type UpdateTokenInput,
  type UpdateTokenResult,
} from "@korvane/protocol";
import type { Port } from "@korvane/shell/helper";
import type { StandIns } from "../features/StandIns.ts";
import { CompanyFolder, isFolderId } from "../ground/store/CompanyFolder.ts";
import { CompanyStore } from "../ground/store/CompanyStore.ts";
import type { MainLine } from "../ground/surroundings/MainLine.ts";
import type { Surroundings } from "../ground/surroundings/Surroundings.ts";
import { ServedContext } from "./ServedContext.ts";

/** Loads and unloads the one account and company that the agent serves. Nothing here awaits, so nothing overlaps. */
export class ContextSupervisor {
  #served: ServedContext | undefined;
  /**
   * Stays after a later success, so `getState` can show an error from before the context that is
   * now served.
   */
  #lastError: AgentContextState["lastError"];

  constructor(
    private readonly main: MainLine,
    private readonly surroundings: Surroundings,
    private readonly standIns: StandIns | undefined,
  ) {}

  /** Undefined for an action that only the main process serves. */
  serve(request: SupervisorRequest) {
    // One id ties a request's answer to the events that it causes.
    const operationId = this.surroundings.newId();
    switch (request.action) {
      case "switchContext":
        return this.#switchTo(request.params, operationId);
      case "unloadContext":
        return this.#unload(operationId);
      case "updateToken":
        return this.#updateToken(request.params, operationId);
      case "getState":
        return { ...this.#state(), lastError: this.#lastError };
      case "ensureFreshSession":
        return undefined;
    }
  }

  attachPort(window: RendererPortMessage, port: Port): void {
    // A port for another context is closed instead of kept, which tells the window that it won't
    // be served.
    if (this.#served && isSameContext(window.context, this.#served.context)) this.#served.attach(window, port);
    else port.close();
  }

  close(): void {
    this.#closeServed("shutdown");
  }

  abandon(): void {
    this.#served?.abandon();
    this.#served = undefined;
  }

  #switchTo({ accountId, companyId, force }: SwitchContextInput, operationId: string): SwitchContextResult {
    const targetContext = { accountId, companyId };
    const previous = this.#served?.context;
    // Comes before the other checks, so even `force` doesn't reload the context that is already
    // served.
    if (isSameContext(previous, targetContext)) return { operationId, status: "noop", context: targetContext };
    // The ids name folders in the home, so one such as ".." must be refused before a store is
    // opened.
    if (!isFolderId(accountId) || !isFolderId(companyId)) {
      const error = this.#failure("INVALID_CONTEXT", "validate", "The account or company id is not usable");
      return { operationId, status: "failed", error };
    }
    const counts = this.#served?.runningWork;
    // One running session and no install job is enough to ask first. Nothing has changed at this
    // point, so the main process can repeat the request with `force`.
    if (previous && counts && counts.runningSessionCount + counts.runningInstallJobCount > 0 && !force) {
      return { operationId, status: "confirmation_required", currentContext: previous, targetContext, ...counts };
    }

    let store: CompanyStore;
    try {
      // Opened while the old context is still served, so a store that can't be opened costs the
      // user nothing.
      store = this.#openStore(targetContext);
    } catch (cause) {
      const error = this.#failure("CONTEXT_LOAD_FAILED", "prepare", cause);
      const type = previous ? "context.switch.preparing_failed" : "context.switch.failed";
      this.#announce(type, operationId, { targetContext, error });
      return { operationId, status: "failed", error };
    }
    if (previous) {
      // From here the old context is gone, and a failure has to load it anew.
      this.#closeServed("context_switch");
      this.#announce("context.switch.unloaded", operationId, { targetContext });
    }
    try {
      this.#load(targetContext, store, operationId);
      return { operationId, status: "switched", context: targetContext };
    } catch (cause) {
      return this.#rollBack(previous, targetContext, this.#failure("CONTEXT_LOAD_FAILED", "load", cause), operationId);
    }
  }

  /**
   * Restoring builds a new `ServedContext` with a new runtime id. The old windows' ports were
   * closed with the old one, so they have to be attached again.
   */
  #rollBack(
    previous: AppContext | undefined,
    attemptedContext: AppContext,
    error: SupervisorError,
    operationId: string,
  ): SwitchContextResult {
    try {
      if (previous) {
        this.#load(previous, this.#openStore(previous), operationId);
        return { operationId, status: "rolled_back", attemptedContext, restoredContext: previous, error };
      }
    } catch (cause) {
      this.surroundings.log.failure("the previous context could not be restored", cause);
    }
    // Reached when there was nothing to go back to and also when the way back failed. The error is
    // that of the attempted switch; the other is only logged.
    this.#announce("context.switch.failed", operationId, { targetContext: attemptedContext, error });
    return { operationId, status: "failed", error };
  }

  #openStore(context: AppContext): CompanyStore {
    return new CompanyStore(new CompanyFolder(this.surroundings.settings.home, context));
  }

  #load(context: AppContext, store: CompanyStore, operationId: string): void {
    try {
      this.#served = new ServedContext(context, store, this.main, this.surroundings, this.standIns);
      // `#served` is set before the start, so `abandon` below can take down a context that got
      // only halfway.
      this.#served.start();
    } catch (error) {
      this.abandon();
      // When the constructor threw, `#served` is still empty and nobody else would let go of the
      // store. When `start` threw, the store is abandoned a second time here.
      store.abandon();
      // The user gets to read this, and SQLite doesn't say which file it means.
      throw isDamage(error) ? new Error(`${store.folder.path}: ${error.message}`, { cause: error }) : error;
    }
    this.#announce("context.switch.ready", operationId);
  }

  #unload(operationId: string): UnloadContextResult {
    if (!this.#served) return { operationId, status: "noop" };
    this.#closeServed("context_unload");
    this.#announce("context.unload.completed", operationId);
    return { operationId, status: "unloaded" };
  }

  /** A store that can't take its last writes must not keep the user signed in: its next load settles it. */
  #closeServed(reason: string): void {
    try {
      this.#served?.close(reason);
    } catch (error) {
      this.surroundings.reportDefect(error);
    }
    // Runs whether or not the close succeeded, so ports and runs end in either case.
    this.abandon();
  }

  #updateToken({ accessToken, expectedContext }: UpdateTokenInput, operationId: string): UpdateTokenResult {
    if (expectedContext && !isSameContext(expectedContext, this.#served?.context)) {
      // A token without an expected context skips this check, and counts as updated even when
      // nothing is loaded.
      const code = this.#served ? "INVALID_CONTEXT" : "NO_ACTIVE_CONTEXT";
      return { operationId, status: "failed", error: this.#failure(code, "token", "The token is another context's") };
    }
    if (accessToken) this.#served?.noteToken();
    return { operationId, status: "updated" };
  }

  #state(): AgentContextState {
    return this.#served ? { phase: "ready", currentContext: this.#served.context } : { phase: "unloaded" };
  }

  #announce(type: ContextLifecycleEvent["type"], operationId: string, fields: Partial<ContextLifecycleEvent> = {}) {
    const { timestamp, log } = this.surroundings;
    const runtimeInstanceId = this.#served?.runtimeInstanceId;
    // The state is read now, and `fields` come last so they win over it. After an unload this
    // gives the phase "unloaded" and no runtime id.
    const payload = { type, operationId, runtimeInstanceId, timestamp: timestamp(), ...this.#state(), ...fields };
    log.info(type, { operationId, runtimeInstanceId, ...this.#served?.context });
    this.main.announce(payload);
  }

  #failure(code: ContextErrorCode, stage: string, cause: unknown): SupervisorError {
    // The cause may be an error or a plain text. An error with an empty message is told by its
    // name.
    const error = { code, stage, message: cause instanceof Error ? cause.message || cause.name : String(cause) };
    this.surroundings.log.warn("context operation failed", error);
    // Only the kept copy has the time; the answer and the event carry the error without it.
    this.#lastError = { ...error, at: this.surroundings.timestamp() };
    return error;
  }
}
