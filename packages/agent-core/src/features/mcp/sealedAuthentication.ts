import type { McpAuthentication } from "@korvane/protocol";
import type { SecretBox } from "../../ground/store/SecretBox.ts";
import { McpFailure } from "./McpFailure.ts";

export function sealAuthentication(authentication: McpAuthentication, secrets: SecretBox): McpAuthentication {
  return mapSecrets(authentication, (secret) => secrets.seal(secret));
}

/** Undefined when its secrets were sealed on another machine. */
export function openAuthentication(sealed: McpAuthentication, secrets: SecretBox): McpAuthentication | undefined {
  let isWhole = true;
  const opened = mapSecrets(sealed, (secret) => {
    const text = secrets.open(secret);
    isWhole &&= text !== undefined;
    return text ?? "";
  });
  return isWhole ? opened : undefined;
}

export function requireAuthentication(sealed: McpAuthentication, secrets: SecretBox): McpAuthentication {
  const opened = openAuthentication(sealed, secrets);
  if (opened) return opened;
  throw lostSecrets();
}

export const lostSecrets = () =>
  new McpFailure("MCP_SERVER_AUTH_FAILED", "its secrets were sealed on another machine: ask the user for them");

function mapSecrets(authentication: McpAuthentication, change: (secret: string) => string): McpAuthentication {
  const staticBindings = (authentication.staticBindings ?? []).map((binding) => ({
    ...binding,
    value: change(binding.value),
  }));
  return "clientSecret" in authentication
    ? { ...authentication, staticBindings, clientSecret: change(authentication.clientSecret) }
    : { ...authentication, staticBindings };
}
