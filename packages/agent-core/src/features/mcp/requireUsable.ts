import type { McpAuthentication, McpStaticBinding, McpTransport } from "@korvane/protocol";
import { McpFailure } from "./McpFailure.ts";

const FIT: Record<McpStaticBinding["target"], { name: RegExp; value: RegExp }> = {
  "http-header": { name: /^[\w!#$%&'*+.^`|~-]+$/, value: /^[\t -~\xa0-\xff]*$/ },
  "http-query": { name: /./, value: /^/ },
  "stdio-env": { name: /^[^=\0]+$/, value: /^[^\0]*$/ },
};

/** Refuses what could never connect, before it is stored. The errors of a later attempt would quote the secrets. */
export function requireUsable(transport: McpTransport, { kind, staticBindings = [] }: McpAuthentication): void {
  const isLocal = transport.kind === "stdio";
  if (isLocal && kind === "oauth") throw invalid("a stdio server has no OAuth");
  if (!isLocal) requireNoLogin(transport.url);
  for (const { target, name, value } of staticBindings) {
    if ((target === "stdio-env") !== isLocal) throw invalid(`a ${transport.kind} server takes no ${target} binding`);
    if (!FIT[target].name.test(name) || !FIT[target].value.test(value)) throw invalid(`${name} is no valid ${target}`);
  }
}

function requireNoLogin(url: string): void {
  const { username, password } = new URL(url);
  if (username || password) throw invalid("credentials belong in a binding, not in the address");
}

const invalid = (detail: string) => new McpFailure("MCP_CONFIGURATION_INVALID", detail);
