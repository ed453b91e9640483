import { checked, McpServerSetupToolInput } from "@korvane/protocol";
import * as z from "zod";
import type { Tool } from "../../../conversation/tools/Tool.ts";
import type { SecretBox } from "../../../ground/store/SecretBox.ts";
import { explain, explained } from "../McpFailure.ts";
import type { McpSetup } from "./McpSetup.ts";
import { openArguments, sealArguments } from "./secretArguments.ts";
import { approvalOf } from "./setupApproval.ts";

const DESCRIPTION = `Adds, changes, authorizes and removes the user's MCP servers. Their tools are then found with tool_search.
Look at a remote address with preflight before create. A server's nextAction names what it needs next.
After begin_oauth, ask the user to finish in the browser, then call complete_oauth.
Put secrets only into authentication, never into an address or a command's arguments.`;

export const mcpSetupTool = (setup: McpSetup, secrets: SecretBox): Tool => ({
  name: "mcp_setup",
  description: DESCRIPTION,
  parameters: z.toJSONSchema(McpServerSetupToolInput.out, { io: "input" }),
  writes: true,
  needsMainSession: true,
  sealSecrets: (args) => sealArguments(args, secrets),
  prepare(args, { run: { say, signal } }) {
    try {
      const { toApprove = [], carryOut } = setup.plan(checked(McpServerSetupToolInput, openArguments(args, secrets)));
      return {
        operation: approvalOf(toApprove, say),
        async work() {
          const { result, problem } = await carryOut(signal).catch((error) => Promise.reject(explained(error, say)));
          return { ok: !problem, data: result, ...(problem && { errorText: explain(problem, say) }) };
        },
      };
    } catch (error) {
      throw explained(error, say);
    }
  },
});
