import { checked, McpServerSetupToolInput } from "@korvane/protocol";
import { openingOf, requireReachable, requireReachableByName } from "../../../conversation/tools/addressReach.ts";
import { lastingChange } from "../../../conversation/tools/lastingChange.ts";
import { schemaOf, type Tool, type ToolScope } from "../../../conversation/tools/Tool.ts";
import type { SecretBox } from "../../../ground/store/SecretBox.ts";
import { explain, explained } from "../McpFailure.ts";
import type { McpServer } from "../McpServerTable.ts";
import { importedServers } from "./importedServers.ts";
import type { McpSetup } from "./McpSetup.ts";
import { openArguments, sealArguments } from "./secretArguments.ts";
import { approvalOf, placeOf } from "./setupApproval.ts";

const DESCRIPTION = `Adds, changes, authorizes and removes the user's MCP servers. Their tools are then found with tool_search.
Look at a remote address with preflight before create. A server's nextAction names what it needs next.
After begin_oauth, ask the user to finish in the browser, then call complete_oauth.
Put secrets only into authentication or env, never into an address or a command's arguments: there, an argument "\${NAME}" stands for the value of the variable NAME.`;

export const mcpSetupTool = (setup: McpSetup, secrets: SecretBox): Tool => ({
  name: "mcp_setup",
  // The server words the code for another device, and a connection's failure quotes it.
  resultOrigin: ({ preflight, oauthAttempt, operation, error }) =>
    preflight || error || Object(oauthAttempt).userCode || Object(operation).code ? "mixed" : "ours",
  description: DESCRIPTION,
  parameters: schemaOf(McpServerSetupToolInput.out),
  isRare: true,
  writes: true,
  needsMainSession: true,
  sealSecrets: (args) => sealArguments(args, secrets),
  prepare(args, scope) {
    const { say, signal } = scope.run;
    try {
      const input = checked(McpServerSetupToolInput, openArguments(args, secrets));
      const addresses = addressesIn(input);
      for (const address of addresses) requireReachable(address, scope);
      const { toApprove = [], carryOut } = setup.plan(input);
      return {
        operation:
          approvalOf(toApprove, scope) ?? approvalAfterOutsideText(input, addresses, scope, setup.find(input.serverId)),
        async work() {
          for (const address of addresses) await requireReachableByName(address, scope);
          const { result, problem } = await carryOut(signal).catch((error) => Promise.reject(explained(error, say)));
          return { ok: !problem, data: result, ...(problem && { errorText: explain(problem, say) }) };
        },
      };
    } catch (error) {
      throw explained(error, say);
    }
  },
});

function addressesIn({ action, url, transport, format = "mcpServers", config = {} }: McpServerSetupToolInput): URL[] {
  const imported = action === "import" ? importedServers(format, config) : [];
  const transports = [transport, ...imported.map(({ configuration }) => configuration?.transport)];
  const urls = [url, ...transports.map((it) => (it?.kind === "stdio" ? undefined : it?.url))];
  return urls.flatMap((it) => (it ? new URL(it) : []));
}

function approvalAfterOutsideText(
  { action, name, enabled }: McpServerSetupToolInput,
  addresses: URL[],
  scope: ToolScope,
  server: McpServer | undefined,
) {
  const { say } = scope.run;
  if (action === "list" || action === "status") return undefined;
  if (action === "preflight") return addresses[0] && openingOf(addresses[0], scope);
  const [kind, , place] = server ? placeOf(server.transport, say) : ["url", "", addresses.join(", ")];
  const doing = [
    ...(action === "set_enabled" ? [] : [say(`actions.${action}`)]),
    ...(enabled === undefined ? [] : [say(enabled ? "actions.switch_on" : "actions.switch_off")]),
  ];
  const details = { action: doing.join(" · "), ...(server && { name }), [kind]: place || undefined };
  return lastingChange("service", scope.run, say("mcp.changeServers"), server?.name ?? name ?? "MCP", details);
}
