import type { AppContext, AutofillRulePack } from "@korvane/protocol";
import { type Mock, onTestFinished, vi } from "vitest";
import type { BrowserModeEvent } from "#shared/browser-mode/BrowserModeEvent.ts";
import type { RuntimeBindingSnapshot } from "../../network/management/assignedStores.ts";
import { parseLaunchConfig } from "../../network/management/LaunchConfig.ts";
import type { HeartbeatResult } from "../../network/management/runtimeSessions.ts";
import type { StoredCookies } from "../../network/management/storeCookies.ts";
import type { ManagedBrowserPlugin } from "../../network/plugins/ManagedBrowserPlugin.ts";
import type { ManagedPluginPrepareResult } from "../../network/plugins/ManagedPlugins.ts";
import { Registrations } from "../../network/server/Registrations.ts";
import { BrowserModeManager } from "../BrowserModeManager.ts";
import type { NativeLayer } from "../createNativeLayer.ts";
import type { BootstrapProvider } from "../devtools/extension/PluginAutofillWorkerWatch.ts";
import type { NativeStoreLaunchOptions } from "../launcher/attemptStoreLaunch.ts";
import type { Cookie } from "../launcher/cookies/cookieDomain.ts";
import type { PageObserver } from "../launcher/hooks/PageHooks.ts";
import { LaunchGivenUpError } from "../launcher/LaunchGivenUpError.ts";
import type { OnRuntimeClosed } from "../launcher/NativeRuntime.ts";
import type { UnsentCookieStore, UnsentCookies } from "./cookies/UnsentCookies.ts";
import type { StoreServices } from "./StoreParts.ts";
import { StoreRuntimes } from "./StoreRuntimes.ts";
import type { PluginAutofillRegistration } from "./StoreSignIn.ts";

export const S1 = { kind: "store", storeId: "s1" } as const;
export const COOKIES = [{ name: "signed-in", value: "ann", domain: "shop.test" }];
/** What a browser has at its end, unless a test says otherwise. */
export const NEW_COOKIES = [{ name: "signed-in", value: "ben", domain: "shop.test" }];
export const BINDING = { shopId: "s1", envId: "e1", boundIpId: "ip1", boundIp: "203.0.113.7", launchable: true };

/** The name of one that the browser doesn't take. */
export const REFUSED_COOKIE = "__Host-refused";

type Company = { getCompanyId(): string | null };
export type PlayedStores = ReturnType<typeof playStores>;

/** The real manager and stores, on a stopped clock, among neighbours that keep book of what "s1" has taken. */
export function playStores() {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const signedIn: { context: AppContext | null } = { context: { accountId: "a1", companyId: "c1" } };
  const book = new Book();
  const services = playServices(book);
  const native = playNativeLayer(book);
  const spies = { logBrowserMode: vi.fn(), refreshRouting: vi.fn(), track: vi.fn() };
  const manager = new BrowserModeManager({
    ...spies,
    createNativeLayer: async () => native as typeof native & NativeLayer,
    createStoreRuntimes: async (owner) =>
      new StoreRuntimes({ ...owner, ...(services as typeof services & StoreServices) }),
    fetchCompanyName: async () => "Acme",
    getAppContext: () => signedIn.context,
    getBrowserServerPort: () => 0,
    pushAgentMode() {},
    now: () => Date.now(),
    newId: () => crypto.randomUUID(),
  });
  const events: BrowserModeEvent[] = [];
  const cookieQuestions: unknown[] = [];
  manager.setTelemetry(spies);
  manager.setWindow({
    isDestroyed: () => false,
    send: (channel, told: BrowserModeEvent) => (channel === "browser-mode:event" ? events : cookieQuestions).push(told),
  });
  return {
    ...spies,
    ...services,
    ...native,
    manager,
    signedIn,
    events,
    cookieQuestions,
    /** The changes of state, without stages and plugins. */
    story: () =>
      events
        .map(({ type }) => type.replace("runtime:", ""))
        .filter((type) => !/progress|plugins/.test(type))
        .join(" "),
    /** What hasn't been given back, or was given back twice. */
    unsettled: () => [
      ...book.open,
      ...book.faults,
      ...services.browserServer.listed(),
      ...Array(vi.getTimerCount()).fill("timer"),
    ],
    uploads: () => services.management.uploadStoreCookies.mock.calls.map(([, , cookies]) => cookies),
  };
}

/** The next call does its work, and answers only when the returned function is called. */
export function holdAnswer<Args extends unknown[], Result>(call: Mock<(...args: Args) => Promise<Result>>) {
  const work = call.getMockImplementation();
  if (!work) throw new Error("The call has no implementation");
  let answer = () => {};
  const allowed = new Promise<void>((resolve) => {
    answer = resolve;
  });
  call.mockImplementationOnce((...args) => work(...args).finally(() => allowed));
  return answer;
}

/** Lets all run that waits for no timer and no held answer. */
export const idle = () => vi.advanceTimersByTimeAsync(0);

class Book {
  readonly open = new Set<string>();
  readonly faults: string[] = [];

  take(thing: string): () => void {
    if (this.open.has(thing)) this.faults.push(`took ${thing} twice`);
    this.open.add(thing);
    return () => this.giveBack(thing);
  }

  giveBack(thing: string): void {
    if (!this.open.delete(thing)) this.faults.push(`gave back ${thing}, which wasn't taken`);
  }
}

class ListingServer extends Registrations {
  readonly actualPort = 4000;

  listed(): string[] {
    return Object.entries(this.registered).flatMap(([name, value]) => (value instanceof Map && value.size ? name : []));
  }
}

function playServices(book: Book) {
  let sessionCount = 0;
  let registration: PluginAutofillRegistration | undefined;
  const grant = ({ companyId, storeId, launchId, authGeneration }: PluginAutofillRegistration) => ({
    scope: { companyId, storeId, launchId, authGeneration },
    bearerToken: crypto.randomUUID(),
    expiresAt: Date.now() + 300_000,
  });
  return {
    management: {
      now: () => Date.now(),
      prepareStoreRuntimeLaunch: vi.fn(async () => {
        const sessionId = `r${++sessionCount}`;
        book.take(`session ${sessionId} of c1`);
        return launchConfig(sessionId);
      }),
      releaseRuntimeSession: vi.fn(async (_storeId: string, sessionId: string, { getCompanyId }: Company) =>
        book.giveBack(`session ${sessionId} of ${getCompanyId()}`),
      ),
      fetchLaunchConfig: vi.fn(async (_storeId: string, sessionId: string) => launchConfig(sessionId)),
      heartbeatRuntimeSession: vi.fn(async (): Promise<HeartbeatResult> => ({ valid: true })),
      fetchRuntimeBindingSnapshot: vi.fn(async (): Promise<RuntimeBindingSnapshot | null> => BINDING),
      fetchStoreCookies: vi.fn(async (): Promise<StoredCookies | null> => ({ cookies: COOKIES, updatedAt: null })),
      uploadStoreCookies: vi.fn(async (_storeId: string, _envId: string, _cookies: object[]) => {}),
      logRuntimeAccessEvent: vi.fn(async () => {}),
    },
    plugins: {
      prepareManagedPlugins: vi.fn(async (plugins: ManagedBrowserPlugin[]) =>
        plugins.map((plugin): ManagedPluginPrepareResult => {
          if (plugin.pluginId !== "slow") return { plugin, status: "prepared", path: `/${plugin.pluginId}` };
          return { plugin, status: "failed", code: "BROWSER_PLUGIN_PREPARE_TIMEOUT", message: "" };
        }),
      ),
      acquirePluginPathLeases: () => book.take("lease"),
    },
    proxyManager: {
      start: vi.fn(async () => {
        book.take("proxy");
        return 21_001;
      }),
      update: vi.fn(() => book.open.has("proxy")),
      stop: vi.fn(() => void book.open.delete("proxy")),
    },
    trafficRoutingService: { getScope: () => null },
    browserServer: new ListingServer(),
    signIn: {
      grants: {
        registerInstance: vi.fn((given: PluginAutofillRegistration) => {
          book.take("grant");
          registration = given;
          return grant(given);
        }),
        renewInstance: () => (registration && book.open.has("grant") ? grant(registration) : null),
        revokeInstance: () => book.giveBack("grant"),
      },
      loadRulePack: vi.fn(async (): Promise<AutofillRulePack | null> => null),
      observePages: () => () => {},
    },
    unsentCookies: playUnsentCookies(),
    userDataPath: "/data",
  };
}

/** Of one store. */
function playUnsentCookies(): UnsentCookieStore {
  let kept: UnsentCookies[] = [];
  return {
    list: async () => kept,
    async keep(unsent) {
      kept = [unsent];
    },
    async remove(unsent) {
      kept = kept.filter((other) => other !== unsent);
    },
  };
}

function playNativeLayer(book: Book) {
  let onClosed: OnRuntimeClosed | undefined;
  let snapshot: Cookie[] | undefined;
  const kernel = {
    /** What the browser has at its end. */
    cookies: NEW_COOKIES as Cookie[],
    /** What it had at its start. Between two launches its profile keeps the last cookies. */
    taken: [] as readonly Cookie[],
    profile: [] as Cookie[],
    exit(...cause: Parameters<OnRuntimeClosed>) {
      const listener = onClosed;
      onClosed = undefined;
      book.open.delete("process");
      listener?.(...cause);
    },
  };
  const browser = {
    observeManagedExtensions: vi.fn(async () => [{ extensionId: "a".repeat(32), status: "loaded" }]),
    watchPluginAutofillWorker: vi.fn((_provide: BootstrapProvider) => () => {}),
    bootstrapPluginAutofill: vi.fn(),
  };
  const launcher = {
    launchStore: vi.fn(
      async (options: NativeStoreLaunchOptions, listener: OnRuntimeClosed, onSnapshot: (cookies: Cookie[]) => void) => {
        if (!options.isLaunchCurrent?.()) throw new LaunchGivenUpError("LAUNCH_OVERTAKEN");
        book.take("process");
        onClosed = listener;
        kernel.taken = (options.chooseCookies?.(kernel.profile) ?? kernel.profile).filter(
          ({ name }) => name !== REFUSED_COOKIE,
        );
        onSnapshot([...kernel.taken]);
        snapshot = kernel.cookies;
        kernel.profile = kernel.cookies;
        return { exitIp: null };
      },
    ),
    closeStore: vi.fn(async () => kernel.exit()),
    takeCookiesBeforeClose() {
      const taken = snapshot;
      snapshot = undefined;
      return taken;
    },
    discardCookieSnapshots() {
      snapshot = undefined;
    },
    registerNativePageObserver: vi.fn(async (_target: object, _observer: PageObserver) => {}),
    registerConnectionObserver: vi.fn((_target: object, observer: (given: object) => void) => observer(browser)),
    getCdpBrowser: async () => (onClosed ? browser : null),
    clearProfile: vi.fn(async (_key?: string, _companyId?: string) => {}),
    async closeDirect() {},
    async closeAllStores() {},
    forgetDownloads() {},
  };
  return { kernel, browser, launcher, kernelManager: { ensureReady: vi.fn(async () => {}), setEventCallback() {} } };
}

/** Its token lasts ten minutes. Of its plugins one loads, one can't be read, one stays silent and one is too slow. */
function launchConfig(sessionId: string) {
  const plugin = (pluginId: string, letter: string) => ({
    pluginId,
    name: pluginId,
    actualVersion: "1",
    versionId: "v1",
    extensionId: letter.repeat(32),
    package: { archiveId: "z", format: "zip", sha256: "0".repeat(64), sizeBytes: 1, downloadUrl: "https://a.test/" },
  });
  const body = {
    identity: { companyId: "c1" },
    proxyToken: `token of ${sessionId}`,
    proxyTokenExpiresAt: new Date(Date.now() + 600_000).toISOString(),
    popEndpoint: { host: "pop.test" },
    storeInfo: { storeName: "Acme US", platform: "amazon", loginUrl: "https://shop.test/" },
    plugins: [plugin("good", "a"), {}, plugin("silent", "b"), plugin("slow", "c")],
  };
  return parseLaunchConfig(body, { shopId: "s1", envId: "e1", sessionId }, "c1", Date.now());
}
