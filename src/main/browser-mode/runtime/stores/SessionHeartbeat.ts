import type { BackendCloseReason } from "#shared/browser-mode/runtimeStates.ts";
import { summarizeError } from "#shared/logging/summarizeError.ts";
import type { RuntimeBindingSnapshot } from "../../network/management/assignedStores.ts";
import type { LaunchConfig } from "../../network/management/LaunchConfig.ts";
import { BrowserManagementError } from "../../network/management/managementErrors.ts";
import type { OpenStore } from "./OpenStore.ts";
import type { StoreParts } from "./StoreParts.ts";

export interface HeartbeatOwner {
  /** For a session that the store doesn't use, or no longer. */
  releaseSession(sessionId: string): void;
  closeByBackend(reason: BackendCloseReason): void;
}

const INTERVAL_MS = 30_000;
const TOKEN_MARGIN_MS = 300_000;

/**
 * Keeps a running store's session and proxy token alive, and closes the store when the service says that it may no
 * longer run. Any other failure is logged, and the next round tries again. It ends when the store begins to close.
 */
export class SessionHeartbeat {
  private timer: NodeJS.Timeout | undefined;

  constructor(
    private readonly parts: Pick<StoreParts, "management" | "proxyManager" | "logBrowserMode" | "heartbeatIntervalMs">,
    readonly store: OpenStore,
    private readonly owner: HeartbeatOwner,
  ) {}

  start(): void {
    this.store.onWillClose(() => clearTimeout(this.timer));
    this.schedule();
  }

  async refreshProxyTokenIfNeeded(): Promise<void> {
    const { proxyTokenExpiresAt } = this.store.session;
    if (Date.parse(proxyTokenExpiresAt) - this.parts.management.now() <= TOKEN_MARGIN_MS)
      await this.refreshProxyToken();
  }

  /** Never fails. */
  async refreshProxyToken(): Promise<void> {
    if (this.isOver) return;
    const { storeId, session, underItsCompany } = this.store;
    const { sessionId, envId } = session;
    try {
      const config = await this.parts.management.fetchLaunchConfig(storeId, sessionId, envId, underItsCompany);
      if (config.sessionId !== sessionId || config.envId !== envId) {
        throw new Error("launch-config returned a different runtime session");
      }
      // After a wake-up this runs beside a round, whose recovery may have replaced the session.
      if (this.isOver || session.sessionId !== sessionId) return;
      this.adoptToken(config);
      const details = { storeId, sessionId, expiresAt: session.proxyTokenExpiresAt };
      this.parts.logBrowserMode("log", "[browser-mode] proxy token refreshed", details);
    } catch (error) {
      this.warn("[browser-mode] proxy token refresh failed", "proxy_token_refresh", error);
    }
  }

  private get isOver(): boolean {
    return this.store.signal.aborted;
  }

  private schedule(): void {
    if (this.isOver) return;
    this.timer = setTimeout(async () => {
      await this.runRound().catch((error) =>
        this.warn("[browser-mode] runtime session poll failed", "session_poll", error),
      );
      this.schedule();
    }, this.parts.heartbeatIntervalMs ?? INTERVAL_MS);
  }

  private async runRound(): Promise<void> {
    const isAlive = await this.beat().then(
      () => true,
      (error) => this.warn("[browser-mode] runtime session heartbeat poll failed", "heartbeat", error),
    );
    await this.refreshProxyTokenIfNeeded();
    if (isAlive && !this.isOver) await this.checkBinding();
  }

  private async beat(): Promise<void> {
    const { storeId, session, lifecycle, underItsCompany } = this.store;
    const answer = await this.parts.management.heartbeatRuntimeSession(storeId, session.sessionId, underItsCompany);
    if (this.isOver) return;
    const isOverLimit = !answer.valid && answer.reason === "SESSION_LIMIT_EXCEEDED";
    lifecycle.log(answer.valid ? "log" : "warn", "backend session heartbeat completed", {
      heartbeatValid: answer.valid,
      backendCloseReason: isOverLimit ? "SESSION_LIMIT_EXCEEDED" : "none",
    });
    if (answer.valid) return;
    if (isOverLimit) return this.close("heartbeat", "SESSION_LIMIT_EXCEEDED");
    try {
      await this.recover();
    } catch (error) {
      lifecycle.log("warn", "backend session recovery failed", summarizeError(error));
      const reason = closeReasonOf(error);
      if (!reason) throw error;
      this.close("backend", reason);
    }
  }

  /** Of the two sessions, the one that isn't used afterwards is released: it would count against the store's limit. */
  private async recover(): Promise<void> {
    const { storeId, session, lifecycle, underItsCompany } = this.store;
    lifecycle.log("warn", "backend session recovery started", {});
    const config = await this.parts.management.prepareStoreRuntimeLaunch(storeId, session.envId, underItsCompany);
    let unusedSessionId = config.sessionId;
    try {
      if (this.isOver) return;
      this.adoptToken(config);
      [unusedSessionId, session.sessionId] = [session.sessionId, config.sessionId];
      const details = { lifecycleId: lifecycle.lifecycleId, storeId, sessionId: session.sessionId };
      this.parts.logBrowserMode("log", "[browser-mode] runtime session recovered", details);
    } finally {
      if (unusedSessionId !== session.sessionId) this.owner.releaseSession(unusedSessionId);
    }
  }

  private adoptToken({ popEndpoint, token, proxyTokenExpiresAt }: LaunchConfig): void {
    const { storeId, session } = this.store;
    if (!this.parts.proxyManager.update(storeId, { ...popEndpoint, token }))
      throw new Error("local proxy is not running");
    session.proxyTokenExpiresAt = proxyTokenExpiresAt;
  }

  private async checkBinding(): Promise<void> {
    const { storeId, session, lifecycle, underItsCompany } = this.store;
    const binding = await this.parts.management
      .fetchRuntimeBindingSnapshot(storeId, session.envId, underItsCompany)
      .catch((error) =>
        this.warn("[browser-mode] fetch runtime binding snapshot failed during poll", "binding", error),
      );
    if (binding === undefined || this.isOver) return;
    if (!hasBindingChanged(session.bindingSnapshot, binding)) {
      session.bindingSnapshot = binding;
      return;
    }
    const backendCloseReason = "PROXY_DEVICE_CHANGED";
    lifecycle.log("warn", "backend binding check requested runtime close", { backendCloseReason });
    this.close("backend", backendCloseReason);
  }

  private close(by: "heartbeat" | "backend", reason: BackendCloseReason): void {
    if (this.isOver) return;
    this.parts.logBrowserMode("warn", `[browser-mode] store ${this.store.storeId} closed by ${by}: ${reason}`);
    this.owner.closeByBackend(reason);
  }

  private warn(message: string, failureStage: string, error: unknown): undefined {
    const { lifecycleId } = this.store.lifecycle;
    const statusCode = error instanceof BrowserManagementError ? error.status : undefined;
    const details = { lifecycleId, runtimeKind: "store", failureStage, ...summarizeError(error), statusCode };
    this.parts.logBrowserMode("warn", message, details);
  }
}

function closeReasonOf(error: unknown): BackendCloseReason | undefined {
  if (!(error instanceof BrowserManagementError)) return undefined;
  if (error.code === "PROXY_DEVICE_EXPIRED") return "PROXY_DEVICE_CHANGED";
  return error.code === "PERMISSION_DENIED" ? "PERMISSION_REVOKED" : undefined;
}

function hasBindingChanged(before: RuntimeBindingSnapshot | null, now: RuntimeBindingSnapshot | null): boolean {
  if (!before) return false;
  if (!now?.launchable) return true;
  return (["envId", "boundIpId", "boundIp"] as const).some((key) => before[key] !== now[key]);
}
