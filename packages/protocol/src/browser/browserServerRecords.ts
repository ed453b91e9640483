// What the browser server tells the extension and the shell pages.

/** What the extension shows of a browser, and of the agent's work in it. */
export interface StoreAgentUiState {
  mode: "idle" | "busy";
  variant: "store" | "direct";
  storeId?: string;
  browserServerPort: number;
  title: string;
  subtitle: string;
  proxyDetails?: { storeName: string; platform: string; ip: string; location: string };
}

/** An event of "/state/stream". The state is null once the browser has closed. */
export interface RuntimeStateEvent {
  type: "state";
  state: StoreAgentUiState | null;
}

/** What the security check knows of its store. */
export interface RuntimePageContext {
  env: {
    id: string;
    name?: string;
    platform?: string;
    site?: string;
    maskedAccount: string;
    currentUser?: { id: string; name: string; avatarUrl?: string };
  };
  openAccount: { targetUrl?: string; hasCredential: boolean };
}

export interface LivePage {
  pageId: string;
  favicon: string | null;
  title: string;
  url: string;
  active: boolean;
}

export interface PluginStatusItem {
  name: string;
  version: string | null;
  extensionId: string | null;
  status: string;
  errorCode: string | null;
}

export const MAX_CLIPBOARD_FILE_BYTES = 25 * 1024 * 1024;
