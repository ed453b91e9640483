import type {
  AskKorvaneReport,
  AutofillRulePack,
  DownloadReport,
  LivePage,
  MessageSentReport,
  NativeTabsSnapshot,
  OpenInKorvaneRequest,
  OpenPlanRequest,
  PageContent,
  PasskeyLoginCandidatesRequest,
  PasskeyPersistenceRequest,
  PasskeyPreparationRequest,
  PluginAutofillResult,
  PluginAutofillSummaryResult,
  RuntimePage,
  RuntimePageContext,
  StoreAgentUiState,
  TabsSharedReport,
  TranslationReport,
  UsageSummaryReport,
} from "@korvane/protocol";
import { normalizeUiLanguage, type UiLanguage } from "#shared/uiLanguage.ts";
import { StateChannel } from "./StateChannel.ts";

/** Store ids are runtime store keys throughout: the plain browser has one too. */
export interface BrowserServerHandlers {
  closeStore(storeId: string): unknown;
  focusRuntime(storeId: string): unknown;
  /** This and the next two answer whether they opened anything. */
  openInKorvane(request: OpenInKorvaneRequest): Promise<boolean>;
  openFilePreview(path: string): Promise<boolean>;
  openPlan(plan: OpenPlanRequest): Promise<boolean>;
  pages(storeId: string): Promise<LivePage[]>;
  /** Fails with the code "PAGE_NOT_FOUND" for a page that isn't there. */
  pageContent(page: RuntimePage): Promise<PageContent>;
  activePage(page: RuntimePage): void;
  nativeTabsSnapshot(snapshot: NativeTabsSnapshot): void;
  /** The message of its failure is passed on to the extension. */
  passkeyAuthenticatorPreparation(request: PasskeyPreparationRequest): Promise<unknown>;
  passkeyPersistence(request: PasskeyPersistenceRequest): Promise<unknown>;
  passkeyLoginCandidates(request: PasskeyLoginCandidatesRequest): Promise<{ credentialIds: string[] }>;
  usageSummary(report: UsageSummaryReport): void;
  downloadEvent(report: DownloadReport): void;
  messageSent(report: MessageSentReport): void;
  tabsShared(report: TabsSharedReport): void;
  askKorvaneSubmitted(report: AskKorvaneReport): void;
  translationStarted(report: TranslationReport): void;
  channelConsoleEntered(storeId: string, url: string): void;
  pluginAutofill: CredentialGrants;
}

/** What the server needs of the plugin-autofill service, which checks all that it is given. */
export interface CredentialGrants {
  /** Uses up the nonce of a request that it authorizes. */
  authorizeRuntimeRequest(request: RuntimeCredentialRequest): { status: "authorized" | "denied" };
  isRuntimeRequestCurrent(request: RuntimeCredentialRequest): boolean;
  requestFill(call: PluginAutofillCall): Promise<PluginAutofillResult>;
  requestSummary(call: PluginAutofillCall): Promise<PluginAutofillSummaryResult>;
}

/** As the request's headers have it: a missing text is empty, a missing generation is NaN. */
export interface RuntimeCredentialRequest {
  authorization?: string;
  origin?: string;
  companyId: string;
  storeId: string;
  launchId: string;
  authGeneration: number;
  nonce: string;
  extensionId: string;
}

export interface PluginAutofillCall {
  authorization?: string;
  origin?: string;
  body: unknown;
}

export interface StoreAutofillConfig {
  credentials: { username?: string; password?: string } | null;
  rulePack: AutofillRulePack | null;
  loginUrl: string | null;
  platform: string | null;
}

/** What the extension is told of a launch's plugins. */
export interface ServedPluginRun {
  results: readonly { displayName: string; version?: string; extensionId?: string; status: string; code?: string }[];
}

export interface AgentChatConfig {
  chatServerPort: number;
  chatToken: string;
}

/** What the rest of the application has handed to the server, as the routes read it. */
export class Registered {
  readonly handlers: Partial<BrowserServerHandlers> = {};
  readonly autofillConfigProviders = new Map<string, () => StoreAutofillConfig>();
  readonly managedPluginRunProviders = new Map<string, () => ServedPluginRun | null | undefined>();
  readonly runtimePageContexts = new Map<string, RuntimePageContext>();
  readonly envIds = new Map<string, string>();
  readonly navigationPolicies = new Map<string, Iterable<string>>();
  readonly lastActivePageByStore = new Map<string, string>();
  readonly states = new StateChannel();
  chatConfig: AgentChatConfig | undefined;
  uiLocale: UiLanguage = "en";
  baseDir = "";
}

/** The side of the browser server that the application sees. A later registration replaces the earlier one. */
export class Registrations {
  protected readonly registered = new Registered();

  readonly registerAutofillConfigProvider = setterOf(this.registered.autofillConfigProviders);
  readonly unregisterAutofillConfigProvider = removerOf(this.registered.autofillConfigProviders);
  readonly registerManagedPluginRunProvider = setterOf(this.registered.managedPluginRunProviders);
  readonly unregisterManagedPluginRunProvider = removerOf(this.registered.managedPluginRunProviders);
  readonly registerRuntimePageContext = setterOf(this.registered.runtimePageContexts);
  readonly unregisterRuntimePageContext = removerOf(this.registered.runtimePageContexts);
  readonly registerEnvId = setterOf(this.registered.envIds);
  readonly unregisterEnvId = removerOf(this.registered.envIds, this.registered.lastActivePageByStore);
  /** The store's allowed domains, as a list or a set. */
  readonly registerNavigationPolicy = setterOf(this.registered.navigationPolicies);
  readonly unregisterNavigationPolicy = removerOf(this.registered.navigationPolicies);

  register(handlers: Partial<BrowserServerHandlers>): void {
    Object.assign(this.registered.handlers, handlers);
  }

  pushState(storeId: string, state: StoreAgentUiState): void {
    this.registered.states.push(storeId, state);
  }

  /** Also ends the streams that follow the state. */
  clearState(storeId: string): void {
    this.registered.states.clear(storeId);
  }

  setChatConfig(config: AgentChatConfig): void {
    this.registered.chatConfig = config;
  }

  clearChatConfig(): void {
    this.registered.chatConfig = undefined;
  }

  setUiLocale(locale: string | undefined): void {
    this.registered.uiLocale = normalizeUiLanguage(locale);
  }
}

function setterOf<Value>(byStore: Map<string, Value>) {
  return (storeId: string, value: Value): void => void byStore.set(storeId, value);
}

function removerOf(...byStore: Map<string, unknown>[]) {
  return (storeId: string): void => {
    for (const values of byStore) values.delete(storeId);
  };
}
