import { randomUUID } from "node:crypto";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { checked, McpServerSetupResult } from "@korvane/protocol";
import { call } from "../../scripted/Scene.ts";
import type { TestAgentOptions } from "../../testing/index.ts";
import { modelCalling, signedInAgent } from "../../testing/testAgent.fixture.ts";

export const NO_AUTHENTICATION = { kind: "none" } as const;

/** An agent whose model makes one call per turn: the one that the test names. */
export async function mcpAgent(options: Partial<TestAgentOptions> = {}) {
  const model = modelCalling();
  const sayDone = model.respond;
  const wanted: ReturnType<typeof call>[] = [];
  model.respond = async function* (input, signal) {
    yield* input.messages.at(-1)?.role === "user" ? wanted.splice(0) : sayDone(input, signal);
  };
  const signedIn = await signedInAgent({ model, ...options });
  const { window } = signedIn;

  /** `asked` holds the rows of the approval card, if there was one; `input` the arguments as they are stored. */
  async function use(tool: string, args: Record<string, unknown>, actionId = "allow_once") {
    wanted.push(call(tool, args));
    // The user names the servers on this machine.
    const end = await window.run(
      `go ${
        JSON.stringify(args)
          .match(/http:\/\/[\w.:]+/g)
          ?.join(" ") ?? ""
      }`,
    );
    const [card] = end.event.type === "WAITING_REQUESTED" ? end.event.cards : [];
    if (card) await window.answer(end, [{ cardId: card.id, actionId }]);
    const { messages } = await window.snapshot(end.sessionId);
    const parts = messages.flatMap((message) => message.parts);
    const result = parts.find((part) => part.type === "tool-result");
    const input = parts.find((part) => part.type === "tool-call")?.input;
    const asked = card?.content?.flatMap(({ targetItemList }) => targetItemList ?? []).map((row) => row.itemValue);
    return { ...Object(result?.output), asked, input, card };
  }

  async function setUp(action: string, details: object = {}, actionId?: string) {
    const output = await use("mcp_setup", { action, idempotencyKey: randomUUID(), ...details }, actionId);
    // The check adds `serverId` to some results, and takes none from outside.
    const { serverId, ...bare } = output.data;
    if (output.ok) checked(McpServerSetupResult, output.data.server ? bare : output.data);
    return output;
  }

  const act = (toolName: string, args: object = {}) => use("tool_action", { toolName, arguments: args });
  const statusOf = async (serverId: string) => Object(await window.control("mcp", "get", { serverId })).data;
  return { ...signedIn, wanted, use, setUp, act, statusOf };
}

/** Store, logs and recordings alike. */
export function everythingIn(folder: string): string {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => readFileSync(join(entry.parentPath, entry.name), "latin1"))
    .join("\n");
}
