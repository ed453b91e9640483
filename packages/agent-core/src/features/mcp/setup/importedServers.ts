import {
  check,
  isPlainObject,
  type McpImportFormat,
  type McpStaticBinding,
  McpTransport,
  nonBlankText,
  oneOf,
  openRecord,
  z,
} from "@korvane/protocol";
import { McpFailure } from "../McpFailure.ts";
import type { ServerConfiguration } from "../McpServers.ts";
import { likelyTransportOf } from "./likelyTransportOf.ts";

const Values = z.record(nonBlankText, oneOf([z.string(), z.number(), z.boolean()]).transform(String)).default({});
const Entry = openRecord({
  type: z.string().optional(),
  command: z.string().optional(),
  args: z.array(z.string()).optional(),
  cwd: z.string().optional(),
  url: z.string().optional(),
  env: Values,
  headers: Values,
  disabled: z.boolean().optional(),
});

const PLACEHOLDER = /\$\{([^}"]+)\}/g;

export interface ImportedServer {
  sourceName: string;
  /** Undefined for an entry that we can't use. */
  configuration: ServerConfiguration | undefined;
}

/** Reads the servers out of another program's configuration file. */
export function importedServers(format: McpImportFormat, config: Record<string, unknown>): ImportedServer[] {
  const settings = isPlainObject(config.mcp) ? config.mcp : config;
  const entries = format === "vscode" ? settings.servers : config.mcpServers;
  if (!isPlainObject(entries)) throw new McpFailure("MCP_CONFIGURATION_INVALID", `it lists no servers as ${format}`);
  return Object.entries(entries).map(([name, entry]) => ({
    sourceName: name.trim(),
    configuration: name.trim() ? configurationOf(name.trim(), entry) : undefined,
  }));
}

function configurationOf(name: string, given: unknown): ServerConfiguration | undefined {
  const entry = check(Entry, given);
  if (!entry.ok) return undefined;
  const { type, command, args, cwd, url = "", env, headers, disabled } = entry.value;
  // Only the program that the file was written for can fill in what isn't one of the server's own variables.
  const placeholders = [...JSON.stringify(entry.value).matchAll(PLACEHOLDER)];
  if (placeholders.some(([, variable = ""]) => !Object.hasOwn(env, variable))) return undefined;
  const kind = type === undefined ? likelyTransportOf(url) : type === "sse" ? type : "streamable-http";
  const transport = check(
    McpTransport,
    command ? { kind: "stdio", command, args, ...(cwd && { cwd }) } : { kind, url },
  );
  if (!transport.ok) return undefined;
  const target = command ? "stdio-env" : "http-header";
  const staticBindings = Object.entries(command ? env : headers).map(
    ([name, value]): McpStaticBinding => ({ target, name, value }),
  );
  return { name, transport: transport.value, authentication: { kind: "none", staticBindings }, enabled: !disabled };
}
