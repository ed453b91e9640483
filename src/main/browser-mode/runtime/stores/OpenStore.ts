import type { AutofillRulePack, ManagedPasskey, PluginAutofillScope } from "@korvane/protocol";
import type { RuntimeBindingSnapshot } from "../../network/management/assignedStores.ts";
import type { LaunchConfig } from "../../network/management/LaunchConfig.ts";
import type { StoreInfo } from "../../network/management/StoreInfo.ts";
import type { RuntimeLifecycle } from "../lifecycle/RuntimeLifecycle.ts";
import type { BrowserCookies } from "./cookies/BrowserCookies.ts";

/** The service's runtime session of a store. The heartbeat changes it in place. */
export interface StoreRuntimeSession {
  readonly companyId: string;
  readonly envId: string;
  sessionId: string;
  proxyTokenExpiresAt: string;
  passkeys: ManagedPasskey[];
  /** The device that the store was last seen bound to. */
  bindingSnapshot: RuntimeBindingSnapshot | null;
  /** From the end of the launch on. */
  startedAt?: string;
}

/**
 * One life of a store, from the moment it has a runtime session until its browser has ended. Whoever takes something
 * for it says here how that is given back, and each such step runs once.
 */
export class OpenStore {
  readonly scope: PluginAutofillScope;
  readonly session: StoreRuntimeSession;
  rulePack: AutofillRulePack | null = null;
  /** From the moment at which it is known what the browser begins with. */
  cookies: BrowserCookies | undefined;
  private readonly closing = new AbortController();
  private readonly endSteps: (() => void)[] = [];

  constructor(
    readonly storeId: string,
    readonly lifecycle: RuntimeLifecycle,
    { companyId, envId, sessionId, proxyTokenExpiresAt, passkeys }: LaunchConfig,
    /** With the store's login. */
    readonly info: StoreInfo,
    authGeneration: number,
  ) {
    this.scope = { companyId, storeId, launchId: lifecycle.lifecycleId, authGeneration };
    this.session = { companyId, envId, sessionId, proxyTokenExpiresAt, passkeys, bindingSnapshot: null };
  }

  /** Aborts when a close is asked for, the launch fails, or the browser ends. */
  get signal(): AbortSignal {
    return this.closing.signal;
  }

  /** For a call to the service that belongs to this store's company, whichever is current by then. */
  get underItsCompany() {
    return { getCompanyId: () => this.session.companyId };
  }

  /** For what must stop at once, while the browser may take seconds to end: traffic, logins, timers. */
  onWillClose(step: () => void): void {
    if (this.signal.aborted) step();
    else this.signal.addEventListener("abort", step);
  }

  /** For what the browser uses to its last moment. */
  onDidEnd(step: () => void): void {
    this.endSteps.push(step);
  }

  beginClose(): void {
    this.closing.abort();
  }

  end(): void {
    this.beginClose();
    for (const step of this.endSteps.splice(0)) step();
  }
}
