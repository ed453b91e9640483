import type { McpTransport } from "@korvane/protocol";
import { isEqual } from "es-toolkit";
import type { SecretBox } from "../../ground/store/SecretBox.ts";

interface Startable {
  transport: McpTransport;
  allowedCommand?: string;
}

export const allowedCommandOf = (transport: McpTransport, secrets: SecretBox) =>
  transport.kind === "stdio" ? secrets.seal(JSON.stringify(transport)) : undefined;

/** Whether nothing new would start on this computer. */
export function isAllowedHere({ transport, allowedCommand }: Startable, secrets: SecretBox): boolean {
  if (transport.kind !== "stdio") return true;
  const allowed = secrets.open(allowedCommand ?? "");
  return allowed !== undefined && isEqual(JSON.parse(allowed), transport);
}
