import { isAcceptedAddress, type ServiceSettings, type Variables } from "@korvane/settings";
import { nonBlankVariables } from "./givenVariables.ts";

/** Where the agent finds the cloud services. `settings` must have been resolved from the same environment. */
export function resolveGatewayEnv(env: Variables, settings: ServiceSettings): Record<string, string> {
  const { defaultGateway, identity, objectStorage, ai } = settings;
  const services = [settings.business, settings.gateway, settings.webAdmin, settings.shellWeb, settings.website];
  // The agent sends the access token there, so an address that the settings refuse counts as unset.
  const givenOrigin = env.KORVANE_GATEWAY_ORIGIN?.trim() ?? "";
  const origin = isAcceptedAddress(givenOrigin) ? givenOrigin : defaultGateway.url;

  /** A base follows a custom origin only when its own variable is set and blank. */
  function base(given: string | undefined, path: string): string {
    if (given === undefined) return defaultGateway.url + path;
    return withoutTrailingSlashes(given.trim()) || withoutTrailingSlashes(origin) + path;
  }

  return nonBlankVariables({
    KORVANE_GATEWAY_ORIGIN: origin,
    DUNMERE_APP_BASE_URL: base(env.DUNMERE_APP_BASE_URL, "/dunmere-app"),
    DUNMERE_GATEWAY_URL: base(env.DUNMERE_GATEWAY_URL, "/dunmere-mcp"),
    KORVANE_CLOUDDATA_PROXY_BASE_URL: base(env.KORVANE_CLOUDDATA_PROXY_BASE_URL, "/korvane-clouddata-proxy"),
    DUNMERE_AI_GATEWAY_BASE_URL: ai.address.configured ? ai.address.url : undefined,
    KORVANE_AI_MODEL: ai.model,
    KORVANE_AI_KEY: ai.key,
    KORVANE_AGENT_SCRIPTED: ai.isScripted ? "1" : undefined,
    KORVANE_SERVICE_ORIGINS: services
      .flatMap(({ url, configured }) => (configured ? new URL(url).origin : []))
      .join(" "),
    DUNMERE_OPENROUTER_GATEWAY_BASE_URL: env.DUNMERE_OPENROUTER_GATEWAY_BASE_URL,
    KORVANE_AUTH_BASE: env.KORVANE_AUTH_BASE ?? identity.url,
    KORVANE_API_BASE: identity.url,
    OSS_BUCKET: env.OSS_BUCKET ?? objectStorage.bucket,
    OSS_REGION: env.OSS_REGION ?? objectStorage.region,
    OSS_ENDPOINT: env.OSS_ENDPOINT ?? objectStorage.endpoint.url,
  });
}

function withoutTrailingSlashes(address: string): string {
  return address.replace(/\/+$/, "");
}
