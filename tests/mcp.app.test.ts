import { spawnSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { chatRequest } from "@korvane/agent-core/testing";
import type { ChatEventMessage } from "@korvane/protocol";
import { expect, test, vi } from "vitest";
import { answerAll, connect, envelopes, patiently, run, snapshot } from "./chatInWindow.ts";
import { type Korvane, launchKorvane } from "./launchKorvane.ts";
import { findProcess, reportedCodes } from "./processWatching.ts";

/** Says yes to every card, and gives the turn's calls and its last words. */
async function finish(app: Korvane, begun: ChatEventMessage) {
  const { messages } = await snapshot(app, (await answerAll(app, begun)).sessionId);
  const parts = messages.flatMap((message) => message.parts);
  const calls = parts.flatMap((part) => (part.type === "tool-call" ? `${part.toolName} ${part.status}` : []));
  return { calls, said: parts.findLast((part) => part.type === "text")?.text };
}

/** The machine has one callback port. While another application holds it no page opens, and we ask once more. */
async function untilPageWasVisited(app: Korvane): Promise<ChatEventMessage> {
  const logged = (text: string) => app.log().filter(({ message }) => message.includes(text)).length;
  for (let failures = 0; ; failures++) {
    const asked = await run(app, chatRequest("mcp auth"));
    await vi.waitUntil(() => logged("callback received") || logged("MCP OAuth navigation") > failures, patiently);
    if (logged("callback received")) return asked;
  }
}

function filesMatching(folder: string, pattern: RegExp): string[] {
  // Unlike a walk of our own, grep bears files that vanish under it.
  const { stdout } = spawnSync("grep", ["-rlsP", "--devices=skip", pattern.source, folder], { encoding: "utf8" });
  return stdout.split("\n").filter(Boolean);
}

test("a local and a protected MCP server are set up and called, and no process outlives a killed agent", async () => {
  const app = await launchKorvane({ signIn: true, env: { KORVANE_AGENT_SPEED: "0.02" } });
  await connect(app);
  const succeeded = (...tools: string[]) => tools.map((tool) => `${tool} succeeded`);
  const using = ["tool_search", "tool_get", "tool_action"];

  expect(await finish(app, await run(app, chatRequest("mcp")))).toEqual({
    calls: succeeded("mcp_setup", "mcp_setup", ...using),
    said: expect.stringContaining("**42**"),
  });

  const authorized = await finish(app, await untilPageWasVisited(app));
  expect(authorized.calls.slice(-6)).toEqual(succeeded("mcp_setup", "request_user_waiting", "mcp_setup", ...using));
  expect(authorized.said).toMatch(/Acme.*\*\*17\*\*/);
  expect(app.services.calls({ path: "/oauth/token" })).toMatchObject([{ status: 200 }]);
  expect(
    await app.page.call("agentAPI.control", { resource: "toolPresentation", action: "get", params: {} }),
  ).toMatchObject({
    data: {
      entries: expect.arrayContaining([
        expect.objectContaining({ targetKey: "mcp:sample-shop#check_stock" }),
        expect.objectContaining({ targetKey: "mcp:sample-orders#count_open_orders" }),
      ]),
    },
  });
  expect(reportedCodes(app)).toEqual([]);
  const codesAndTokens = /m[ct]-\d+-[\w-]{16}/;
  expect(filesMatching(app.home, codesAndTokens)).toEqual([]);
  expect(JSON.stringify(await envelopes(app))).not.toMatch(codesAndTokens);

  // This one minds neither the end of its input nor being asked to end.
  const started = join(app.home, "stubborn.pid");
  const transport = {
    kind: "stdio",
    command: "sh",
    args: ["-c", `trap "" TERM; echo $$ > ${started}; exec sleep 600`],
  };
  const params = { idempotencyKey: "1", name: "Stubborn", transport, authentication: { kind: "none" } };
  await app.page.call("agentAPI.control", { resource: "mcp", action: "create", params });
  const stubborn = await vi.waitUntil(() => existsSync(started) && Number(readFileSync(started, "utf8")), patiently);
  expect(app.allProcessIds()).toContain(stubborn);
  process.kill(Number(findProcess(app, "korvane-agent")), "SIGKILL");
  await expect.poll(() => app.allProcessIds(), patiently).not.toContain(stubborn);
}, 150_000);
