import type { McpAuthentication, McpSetupTransport } from "@korvane/protocol";
import { isEqual } from "es-toolkit";
import { toBeAllowed } from "../../../conversation/tools/leave.ts";
import { type Operation, operationOn, type ToolScope } from "../../../conversation/tools/Tool.ts";
import { withWrittenFiles } from "../../../conversation/tools/withWrittenFiles.ts";
import type { Wording } from "../../../ground/model/wording.ts";
import type { SecretBox } from "../../../ground/store/SecretBox.ts";
import type { ServerConfiguration } from "../McpServers.ts";
import type { McpServer } from "../McpServerTable.ts";
import { openAuthentication } from "../sealedAuthentication.ts";
import { shownVariable, shownWords } from "../secretWords.ts";

/** What a server runs or contacts, and what it is given. */
export interface Reach {
  name?: string;
  transport: McpSetupTransport;
  authentication: McpAuthentication;
}

/** A draft or an earlier call lets the model hand on a secret that it can't read, so the user sees where each goes. */
export const needsApproval = ({ transport, authentication }: Reach) =>
  transport.kind === "stdio" || secretNamesOf(authentication).length > 0;

/**
 * A server is asked about again when it is given something else, and a command also when it is switched on again. So is
 * any new address: the calls that the user allows would go there.
 */
export function reachOfChange(
  server: McpServer,
  changes: Partial<ServerConfiguration>,
  isAllowedHere: boolean,
): Reach[] {
  const {
    enabled = server.enabled,
    name = server.name,
    transport = server.transport,
    authentication = server.authentication,
  } = changes;
  const reach = { name, transport, authentication };
  const startsAnew = transport.kind === "stdio" && enabled && !isAllowedHere;
  const isGivenAnew = changes.authentication && needsApproval(reach);
  return startsAnew || isGivenAnew || !isEqual(transport, server.transport) ? [reach] : [];
}

export function approvalOf(servers: Reach[], scope: ToolScope): Operation | undefined {
  if (servers.length === 0) return undefined;
  const { say, services } = scope.run;
  const isCommand = servers.some(({ transport }) => transport.kind === "stdio");
  const title = say(isCommand ? "mcp.runServerHere" : "mcp.connectToAddress");
  const names = servers.map(({ name = "MCP" }) => name);
  // As one target: of several, a card shows only what they have in common.
  const rows = servers.flatMap((server, place) =>
    rowsOf(server, say, services.secrets).map(([key, label, value]): Row => {
      return [key, servers.length > 1 ? `${label}: ${names[place]}` : label, value];
    }),
  );
  const operation = toBeAllowed("letRunByItself", scope.run, operationOn(title, names.join(", "), rows));
  return isCommand ? withWrittenFiles(operation, scope) : operation;
}

function rowsOf({ transport, authentication }: Reach, say: Wording, secrets: SecretBox) {
  // A server that is there already has them sealed.
  const { staticBindings = [] } = openAuthentication(authentication, secrets) ?? authentication;
  const rows: Row[] =
    transport.kind === "stdio"
      ? [
          ["cwd", say("labels.folder"), transport.cwd ?? ""],
          ["variables", say("labels.variables"), staticBindings.map(shownVariable).join(", ")],
        ]
      : [["credentials", say("labels.credentials"), secretNamesOf(authentication).join(", ")]];
  return [placeOf(transport, say), ...rows.filter(([, , value]) => value)];
}

type Row = [key: string, name: string, value: string];

/** What a server's calls go to. */
export function placeOf(transport: McpSetupTransport, say: Wording): Row {
  // Spelled out: letters of other alphabets can make one name look like another.
  if (transport.kind !== "stdio") return ["url", say("labels.address"), new URL(transport.url).href];
  const { command, args } = transport;
  return ["command", say("labels.command"), [command, ...shownWords(args)].map(quoted).join(" ")];
}

function secretNamesOf(authentication: McpAuthentication): string[] {
  const names = (authentication.staticBindings ?? []).map(({ name }) => name);
  return "clientSecret" in authentication ? [...names, "client_secret"] : names;
}

/** So that the user sees where one argument ends and the next begins. */
const quoted = (word: string) => (/^[\w@%+=:,./\\*-]+$/.test(word) ? word : JSON.stringify(word));
