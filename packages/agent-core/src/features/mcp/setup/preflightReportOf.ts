import { check, type McpPreflightReport, McpUrl } from "@korvane/protocol";
import type { EndpointFindings } from "../connection/inspectEndpoint.ts";

type OAuthReport = McpPreflightReport["oauth"];

export function preflightReportOf(url: string, findings: EndpointFindings): McpPreflightReport {
  const { transport, access, diagnostics } = findings;
  const oauth = oauthReportOf(findings);
  return { url, transport, access, oauth, diagnostics, recommendation: recommendationFor(access, oauth) };
}

function oauthReportOf({ authorizationServer, diagnostics }: EndpointFindings): OAuthReport {
  const metadata = authorizationServer?.metadata;
  const address = (given: unknown) => (check(McpUrl, given).ok ? String(given) : null);
  const names = (given: string[] = []) => given.filter((name) => name.trim());
  return {
    status: authorizationServer ? "discovered" : statusWithoutServer(diagnostics.at(-1)),
    authorizationServerUrl: address(authorizationServer?.url),
    authorizationEndpoint: address(metadata?.authorization_endpoint),
    tokenEndpoint: address(metadata?.token_endpoint),
    registrationEndpoint: address(metadata?.registration_endpoint),
    deviceAuthorizationEndpoint: address(metadata?.device_authorization_endpoint),
    responseTypes: names(metadata?.response_types_supported),
    grantTypes: names(metadata?.grant_types_supported),
    pkceS256: metadata?.code_challenge_methods_supported?.includes("S256") ?? false,
    tokenEndpointAuthMethods: names(metadata?.token_endpoint_auth_methods_supported),
  };
}

function statusWithoutServer(last: EndpointFindings["diagnostics"][number] | undefined): OAuthReport["status"] {
  if (!last || last.stage === "transport" || last.code === "invalid_metadata") return "indeterminate";
  return last.code === "not_advertised" ? "not_advertised" : "unavailable";
}

function recommendationFor(
  access: EndpointFindings["access"],
  oauth: OAuthReport,
): McpPreflightReport["recommendation"] {
  const nothing = { authenticationKind: null, mode: null, clientProvisioning: null, confirmationRequired: true };
  if (access === "anonymous") return { ...nothing, authenticationKind: "none", confirmationRequired: false };
  if (!oauth.pkceS256 && !oauth.deviceAuthorizationEndpoint) return nothing;
  return {
    authenticationKind: "oauth",
    mode: oauth.pkceS256 ? "authorization_code_pkce" : "device_code",
    clientProvisioning: oauth.registrationEndpoint ? "dcr" : "preconfigured",
    // Without registration the user has to bring a client.
    confirmationRequired: !oauth.registrationEndpoint,
  };
}
