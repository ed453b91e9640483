/** An address that nobody set reads as `UNSET_ORIGIN`, so that no caller handles null. */
export interface ServiceAddress {
  url: string;
  configured: boolean;
}

/** Every service address and key. A key or name that is not set is "". */
export interface ServiceSettings {
  /** Whether the local services stand in for the cloud. */
  local: boolean;
  localServices: {
    dir: string;
    /** Unless another is asked for, the last start's port is taken again, and at first `LOCAL_SERVICES_PORT`. */
    port: number | undefined;
  };
  business: ServiceAddress;
  /** Where the main process and the agent reach the identity service. */
  identity: ServiceAddress;
  gateway: ServiceAddress;
  /** The gateway without `KORVANE_GATEWAY_ORIGIN` of the environment: the agent's data-service bases default to it. */
  defaultGateway: ServiceAddress;
  /** The language model. With `isScripted` none is asked: a scripted one answers. */
  ai: { address: ServiceAddress; model: string; key: string; isScripted: boolean };
  webAdmin: ServiceAddress;
  shellWeb: ServiceAddress;
  objectStorage: { endpoint: ServiceAddress; bucket: string; region: string };
  releases: ServiceAddress;
  updateFeed: ServiceAddress;
  kernelStore: ServiceAddress;
  boardPublishing: ServiceAddress;
  website: ServiceAddress;
  analytics: { origin: ServiceAddress; key: string };
  webAnalytics: { origin: ServiceAddress; id: string; secret: string };
  errorReportDsn: string;
  clientLogKey: string;
  feedbackKey: string;
  /** The picture of the consultant's QR code in "Contact us". */
  contactQrImage: ServiceAddress;
  /** Never set in a packaged build. */
  devLoginSession: string;
  /** A further root certificate, trusted for loopback hosts only. */
  extraCaPath: string;
  /** Variables whose value is no acceptable address. They count as unset; the main process logs them. */
  refused: string[];
}

export type Variables = Readonly<Record<string, string | undefined>>;

export interface SettingSources {
  env: Variables;
  /** The content of service-settings.json, under the variables' names. */
  stored: Variables;
  isPackaged: boolean;
  /** Unless `KORVANE_LOCAL_SERVICES_DIR` names another. */
  localServicesDir: string;
}

export const SERVICE_SETTINGS_FILE = "service-settings.json";
export const UNSET_ORIGIN = "https://unset.invalid";
export const LOCAL_SERVICES_PORT = 18700;

const IDENTITY_VARIABLES = ["KORVANE_API_BASE", "API_BASE_URL"];
const AI_ADDRESS = "DUNMERE_AI_GATEWAY_BASE_URL";

/** Each value is its environment variable, else the stored one, else the local services', else unset. */
export function resolveServiceSettings({ env, stored, isPackaged, localServicesDir }: SettingSources): ServiceSettings {
  const given = (name: string) => env[name]?.trim() || stored[name]?.trim() || "";
  const identityName = IDENTITY_VARIABLES.find(given);
  const local =
    !isPackaged && given("KORVANE_LOCAL_SERVICES") !== "off" && !given("KORVANE_BUSINESS_ORIGIN") && !identityName;
  const localServices = {
    dir: given("KORVANE_LOCAL_SERVICES_DIR") || localServicesDir,
    port: Number(given("KORVANE_LOCAL_SERVICES_PORT")) || undefined,
  };
  const localValues = local ? localServiceVariables(localServices.port ?? LOCAL_SERVICES_PORT, localServices.dir) : {};
  const text = (name: string) => given(name) || localValues[name] || "";

  const refused = new Set<string>();
  function address(name: string, value = text(name)): ServiceAddress {
    if (isAcceptedAddress(value)) return { url: value.replace(/\/+$/, ""), configured: true };
    if (value) refused.add(name);
    return { url: UNSET_ORIGIN, configured: false };
  }

  const business = address("KORVANE_BUSINESS_ORIGIN");
  const releases = address("KORVANE_RELEASE_ORIGIN");
  const gatewayName = "KORVANE_GATEWAY_ORIGIN";
  const gateway = address(gatewayName);
  const defaultGateway = address(gatewayName, stored[gatewayName]?.trim() || localValues[gatewayName] || "");
  // Like the agent's other bases it follows the environment's gateway when it is set and blank; or when there is no other.
  const aiGateway = env[AI_ADDRESS] === undefined && defaultGateway.configured ? defaultGateway : gateway;
  const errorReports = address("KORVANE_ERROR_REPORT_DSN");
  return {
    local,
    localServices,
    business,
    identity: identityName ? address(identityName) : business,
    gateway,
    defaultGateway,
    ai: {
      address: address(AI_ADDRESS, given(AI_ADDRESS) || (aiGateway.configured ? `${aiGateway.url}/ai/v1` : "")),
      model: text("KORVANE_AI_MODEL"),
      key: text("KORVANE_AI_KEY"),
      isScripted: !isPackaged && text("KORVANE_AGENT_SCRIPTED") === "1" && !given(AI_ADDRESS),
    },
    webAdmin: address("KORVANE_WEB_ADMIN_ORIGIN"),
    shellWeb: address("KORVANE_SHELL_WEB_ORIGIN"),
    objectStorage: { endpoint: address("OSS_ENDPOINT"), bucket: text("OSS_BUCKET"), region: text("OSS_REGION") },
    releases,
    updateFeed: given("KORVANE_UPDATE_FEED_BASE") ? address("KORVANE_UPDATE_FEED_BASE") : releases,
    kernelStore: address("KORVANE_KERNEL_BASE"),
    boardPublishing: address("KORVANE_AGENT_BOARD_PUBLISH_URL"),
    website: address("KORVANE_WEBSITE_ORIGIN"),
    analytics: { origin: address("KORVANE_ANALYTICS_ORIGIN"), key: text("KORVANE_ANALYTICS_KEY") },
    webAnalytics: {
      origin: address("KORVANE_WEB_ANALYTICS_ORIGIN"),
      id: text("KORVANE_WEB_ANALYTICS_ID"),
      secret: text("KORVANE_WEB_ANALYTICS_SECRET"),
    },
    errorReportDsn: errorReports.configured ? errorReports.url : "",
    clientLogKey: text("KORVANE_CLIENT_LOG_KEY"),
    feedbackKey: text("KORVANE_FEEDBACK_KEY"),
    contactQrImage: address("KORVANE_CONTACT_QR_URL"),
    devLoginSession: isPackaged ? "" : text("KORVANE_DEV_LOGIN_SESSION"),
    extraCaPath: text("KORVANE_EXTRA_CA"),
    refused: [...refused],
  };
}

/** The variables that point an application at local services on the given port. */
export function localServiceVariables(port: number, localServicesDir: string): Record<string, string> {
  const api = `http://127.0.0.1:${port}`;
  return {
    KORVANE_BUSINESS_ORIGIN: api,
    KORVANE_GATEWAY_ORIGIN: api,
    KORVANE_WEB_ADMIN_ORIGIN: `http://console.localhost:${port}`,
    KORVANE_SHELL_WEB_ORIGIN: `http://shell.localhost:${port}`,
    OSS_ENDPOINT: `http://storage.localhost:${port}`,
    OSS_BUCKET: "local",
    OSS_REGION: "local",
    KORVANE_RELEASE_ORIGIN: api,
    KORVANE_KERNEL_BASE: `${api}/browser-kernel`,
    KORVANE_AGENT_BOARD_PUBLISH_URL: `${api}/boards`,
    KORVANE_AGENT_SCRIPTED: "1",
    KORVANE_WEBSITE_ORIGIN: api,
    KORVANE_ANALYTICS_ORIGIN: api,
    KORVANE_ANALYTICS_KEY: "0".repeat(32),
    KORVANE_WEB_ANALYTICS_ORIGIN: api,
    KORVANE_WEB_ANALYTICS_ID: "local",
    KORVANE_WEB_ANALYTICS_SECRET: "local",
    KORVANE_ERROR_REPORT_DSN: `http://local@127.0.0.1:${port}/1`,
    KORVANE_CLIENT_LOG_KEY: "local",
    KORVANE_FEEDBACK_KEY: "local",
    KORVANE_DEV_LOGIN_SESSION: "dev-login",
    KORVANE_EXTRA_CA: `${localServicesDir}/ca.pem`,
  };
}

/** Those of the variables that settings are read from: what a restarted application needs to find the same services. */
export function serviceVariablesIn(env: Variables): Variables {
  // With nothing set, every variable is asked for. So no second list has to be kept.
  const names = new Set<string | symbol>();
  const noting: Variables = new Proxy({}, { get: (_, name) => void names.add(name) });
  resolveServiceSettings({ env: noting, stored: {}, isPackaged: false, localServicesDir: "" });
  return Object.fromEntries(Object.entries(env).filter(([name]) => names.has(name)));
}

/** https anywhere; http only where it never leaves the machine. */
export function isAcceptedAddress(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, hostname } = new URL(address);
  return protocol === "https:" || (protocol === "http:" && isLoopbackHost(hostname));
}

export function isLoopbackHost(hostname: string): boolean {
  return /^(127(\.\d{1,3}){3}|\[::1\]|(.+\.)?localhost)$/.test(hostname);
}
