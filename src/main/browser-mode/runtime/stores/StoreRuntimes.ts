import type { PluginAutofillScope, StoreTarget } from "@korvane/protocol";
import { BrowserModeError } from "#shared/browser-mode/BrowserModeError.ts";
import type { BackendCloseReason, RuntimeCloseSource } from "#shared/browser-mode/runtimeStates.ts";
import { errorName } from "#shared/errorName.ts";
import type { LaunchConfig } from "../../network/management/LaunchConfig.ts";
import { BrowserManagementError } from "../../network/management/managementErrors.ts";
import type { Cookie } from "../launcher/cookies/cookieDomain.ts";
import { LaunchGivenUpError } from "../launcher/LaunchGivenUpError.ts";
import { failAs } from "../lifecycle/launchSteps.ts";
import type { RuntimeLifecycle } from "../lifecycle/RuntimeLifecycle.ts";
import type { RuntimeEnding } from "../lifecycle/RuntimeStates.ts";
import { CookieDecisions } from "./cookies/CookieDecisions.ts";
import { StoreCookies } from "./cookies/StoreCookies.ts";
import { HandBacks } from "./HandBacks.ts";
import { OpenStore } from "./OpenStore.ts";
import { PluginRuns } from "./PluginRuns.ts";
import { SessionHeartbeat } from "./SessionHeartbeat.ts";
import { StoreLaunch } from "./StoreLaunch.ts";
import type { StoreParts } from "./StoreParts.ts";
import { mergeDisplay } from "./storeDescriptions.ts";

/** The stores that have a runtime session: how each gets it, and how all that it took is given back. */
export class StoreRuntimes {
  readonly pluginRuns: PluginRuns;
  readonly cookieDecisions = new CookieDecisions();
  readonly cookies: StoreCookies;
  private readonly stores = new Map<string, OpenStore>();
  private readonly heartbeats = new Set<SessionHeartbeat>();
  private readonly handBacks = new HandBacks();
  /** Grows at each logout and company switch; a grant of an earlier one is stale. */
  private authGeneration = 0;

  constructor(private readonly parts: StoreParts) {
    this.pluginRuns = new PluginRuns(parts);
    const { management, unsentCookies, getAppContext } = parts;
    this.cookies = new StoreCookies({
      management,
      unsentCookies,
      getAppContext,
      handBacks: this.handBacks,
      isOpen: (storeId) => this.stores.has(storeId),
    });
  }

  get(storeId: string): OpenStore | undefined {
    return this.stores.get(storeId);
  }

  /** For a launch that has been accepted. Resolves when the store runs, and when a close has overtaken the launch. */
  async launch(lifecycle: RuntimeLifecycle, target: StoreTarget): Promise<void> {
    const { states } = this.parts;
    let launch: StoreLaunch | undefined;
    try {
      // The last close's cookies must have arrived before they are fetched, and its session no longer count.
      await this.handBacks.settle(target.storeId);
      const opening = this.openSession(lifecycle, target);
      // Should a close overtake it, this leads to a release, for which a logout or a quit has to wait.
      this.handBacks.add(target.storeId, () => opening.catch(() => {}));
      launch = await opening;
      await launch.run();
    } catch (error) {
      if (!states.isLaunchActive(lifecycle)) return lifecycle.logOvertaken(error);
      await this.cleanUp(lifecycle, target.storeId, error, launch?.localProxyPort);
      throw error;
    }
  }

  /** Stops the store's traffic, logins and heartbeat, and then its browser. */
  async closeProcess(storeId: string): Promise<void> {
    this.stores.get(storeId)?.beginClose();
    await this.parts.native.loaded?.launcher.closeStore(storeId);
  }

  /** The store has become idle. Waits for nothing, so that nobody sees it half closed. */
  onWillEnd(storeId: string, ending: RuntimeEnding): void {
    const store = this.stores.get(storeId);
    if (!store) return;
    this.stores.delete(storeId);
    store.end();
    const cookies = this.parts.native.loaded?.launcher.takeCookiesBeforeClose(storeId);
    if (ending === "closed") this.reportClose(store, cookies);
    this.releaseSession(storeId, store.session);
  }

  /** At logout, company switch and shutdown, before the stores are closed. */
  outdateGrants(): void {
    this.authGeneration++;
  }

  /** The process may end after this, or the token. A session that has expired can give nothing back any more. */
  async finishHandBacks(): Promise<void> {
    if (this.parts.getAppContext()) await this.handBacks.settle();
  }

  /** After a sleep a token may be about to expire, with the next round still far off. */
  async refreshProxyTokens(): Promise<void> {
    await Promise.all([...this.heartbeats].map((heartbeat) => heartbeat.refreshProxyTokenIfNeeded()));
  }

  /** One that was refused is over, whatever this computer's clock says. */
  async replaceProxyToken(storeId: string): Promise<void> {
    await [...this.heartbeats].findLast(({ store }) => store.storeId === storeId)?.refreshProxyToken();
  }

  async emptyStoredCookies({ storeId, envId, companyId }: Record<"storeId" | "envId" | "companyId", string>) {
    // An earlier close's upload must not arrive after this one.
    await this.handBacks.settle(storeId);
    await this.parts.management.uploadStoreCookies(storeId, envId, [], { getCompanyId: () => companyId });
  }

  /** Whether logins may be handed out under this scope now. */
  isPluginAutofillScopeCurrent({ storeId, launchId, authGeneration, companyId }: PluginAutofillScope): boolean {
    const { states, getAppContext } = this.parts;
    const store = this.stores.get(storeId);
    if (states.areLaunchesBlocked() || store?.scope.launchId !== launchId || store.signal.aborted) return false;
    return authGeneration === this.authGeneration && companyId === getAppContext()?.companyId;
  }

  private async openSession(lifecycle: RuntimeLifecycle, { storeId, envId, display }: StoreTarget) {
    const { parts, pluginRuns, cookies, cookieDecisions } = this;
    if (!parts.states.isLaunchActive(lifecycle)) throw new LaunchGivenUpError("LAUNCH_OVERTAKEN");
    const config = await parts.management.prepareStoreRuntimeLaunch(storeId, envId).catch(failPreparation);
    if (!parts.states.isLaunchActive(lifecycle)) {
      this.releaseSession(storeId, config);
      throw new LaunchGivenUpError("LAUNCH_OVERTAKEN");
    }
    const store = new OpenStore(
      storeId,
      lifecycle,
      config,
      mergeDisplay(config.storeInfo, display),
      this.authGeneration,
    );
    this.stores.set(storeId, store);
    return new StoreLaunch(parts, {
      store,
      config,
      display,
      pluginRuns,
      cookies,
      cookieDecisions,
      isGrantCurrent: () => this.isPluginAutofillScopeCurrent(store.scope),
      startHeartbeat: () => this.startHeartbeat(store),
    });
  }

  private startHeartbeat(store: OpenStore): void {
    const { storeId, session } = store;
    const heartbeat = new SessionHeartbeat(this.parts, store, {
      releaseSession: (sessionId) => this.releaseSession(storeId, { ...session, sessionId }),
      closeByBackend: (reason) => this.closeStoreByBackend(store, reason),
    });
    this.heartbeats.add(heartbeat);
    store.onWillClose(() => this.heartbeats.delete(heartbeat));
    heartbeat.start();
  }

  private closeStoreByBackend({ storeId, lifecycle }: OpenStore, backendCloseReason: BackendCloseReason): void {
    const closeSource: RuntimeCloseSource = "backend_policy";
    lifecycle.log("warn", "backend requested runtime close", { closeSource, backendCloseReason });
    lifecycle.closeReason = backendCloseReason;
    // A close logs its own failure, and the store then stays "closing" until its browser ends.
    this.parts.states.close(lifecycle.target, closeSource, () => this.closeProcess(storeId)).catch(() => {});
  }

  /** A browser that won't end keeps the store "closing", with its session, until it does. */
  private async cleanUp(lifecycle: RuntimeLifecycle, storeId: string, error: unknown, port?: number): Promise<void> {
    const { states, logBrowserMode } = this.parts;
    try {
      await this.closeProcess(storeId);
    } catch (cleanUpError) {
      const details = { lifecycleId: lifecycle.lifecycleId, runtimeKind: "store", errorName: errorName(cleanUpError) };
      logBrowserMode("warn", "[browser-mode] failed to clean up store runtime after launch failure", details);
      lifecycle.logLaunchFailure(error, false);
      return states.markClosing(lifecycle, port);
    }
    lifecycle.logLaunchFailure(error, true);
    states.failLaunch(lifecycle, error);
  }

  private reportClose(store: OpenStore, cookies: Cookie[] | undefined): void {
    const { management, logBrowserMode } = this.parts;
    const { storeId, session, underItsCompany } = store;
    const { sessionId, envId, startedAt } = session;
    const cookieCount = cookies?.length ?? 0;
    logBrowserMode("log", "[browser-mode] cookies prepared for upload", { storeId, envId, cookieCount });
    const event = { runtimeSessionId: sessionId, shopId: storeId, envId, startedAt };
    this.handBacks.add(storeId, () => management.logRuntimeAccessEvent("close", event, underItsCompany));
    if (cookies) this.cookies.deliver(store, cookies);
  }

  private releaseSession(storeId: string, { sessionId, companyId }: Pick<LaunchConfig, "sessionId" | "companyId">) {
    const { management } = this.parts;
    const underItsCompany = { getCompanyId: () => companyId };
    this.handBacks.add(storeId, () => management.releaseRuntimeSession(storeId, sessionId, underItsCompany));
  }
}

function failPreparation(cause: unknown): never {
  if (cause instanceof BrowserManagementError) throw new BrowserModeError(cause.code, cause.message, { cause });
  return failAs("ENV_CONFIG_FETCH_FAILED", "prepareStoreRuntimeLaunch")(cause);
}
