import { pageSettings } from "../pageSettings.ts";
import type { ApiClient } from "./ApiClient.ts";
import { getApiClient } from "./getApiClient.ts";

/** The client of a service behind the gateway, such as "dunmere-oauth". */
export function getGatewayClient(service: string): ApiClient {
  const { gateway } = pageSettings();
  if (!gateway.configured) throw Object.assign(new Error("No gateway is set"), { code: "SERVICE_NOT_CONFIGURED" });
  return getApiClient(`${gateway.url.replace(/\/+$/, "")}/${service}`);
}
