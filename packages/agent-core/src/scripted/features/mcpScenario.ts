/*
 * Plays the agent's part in setting up a sample MCP server and calling its tool. It keeps no state
 * of its own: each pass takes the scene's newest tool result, and the shape of that result's data
 * decides the next call. The usual path is list, create or update, refresh or authorization, then
 * tool_search, tool_get, tool_action and the answer. Where no step follows, the scenario ends by
 * telling the user why.
 */
import {
  anyFields,
  type Check,
  check,
  McpOAuthAttempt,
  McpServerPage,
  McpServerStatus,
  openRecord,
  type ToolResultPart,
  WaitingAnswer,
  z,
} from "@korvane/protocol";
import { isEqual } from "es-toolkit";
import type { ModelChunk } from "../../ground/model/TurnModel.ts";
import { answer, call, remark, type Scenario, type Scene } from "../Scene.ts";
import { localSample, type McpSample, protectedSample } from "./mcpSamples.ts";

/**
 * Compared with the number of questions asked, not of pages opened. The first page comes before
 * any question, and the answers to questions one and two can each open another, which makes three;
 * the third answer can't.
 */
const MOST_PAGE_OPENINGS = 3;

/**
 * These records tell results apart by their fields alone, so the order in which nextStep tries
 * them is part of the logic.
 */
const Listed = openRecord(McpServerPage.shape);
const Ready = openRecord({ server: McpServerStatus });
const Authorizing = openRecord({ serverId: z.string(), oauthAttempt: McpOAuthAttempt });
const Answered = openRecord({ answers: z.array(WaitingAnswer) });
const Found = openRecord({ items: z.array(openRecord({ name: z.string() })) });
const Described = openRecord({ tools: anyFields });
const Called = openRecord({ structuredContent: anyFields });

/** "mcp" runs a server on this machine; "mcp auth" has the user authorize a remote one. Both then call its tool. */
export const mcp: Scenario = (scene) => {
  const { request, results, say } = scene;
  // Only the whole word counts: "MCP auth please" picks the protected sample, while "mcp
  // authorize" gets the local one.
  const sample = (/^\s*mcp\s+auth\b/i.test(request) ? protectedSample : localSample)(scene);
  if (!sample) return [answer(say("There is no sample server to set up here.", "这里没有可用的示例服务。"))];
  const last = results.at(-1);
  if (!last) {
    return [
      remark(say("Let me see which MCP servers you have.", "我先看看已有的 MCP 服务。")),
      setUp(scene, "list", { pageSize: 100 }),
    ];
  }
  // An undefined step means that the scenario can't go on, and the last result then supplies the
  // reason.
  return nextStep(scene, sample, last) ?? [answer(whyNot(scene, last))];
};

function nextStep(scene: Scene, sample: McpSample, last: ToolResultPart): ModelChunk[] | undefined {
  // Comes before the check for failure, because a failed question or authorization may still lead
  // to opening the page again.
  if (last.toolName === "request_user_waiting" || dataOf(last, Authorizing)) return authorize(scene, last);
  if (!last.ok) return undefined;
  const listed = dataOf(last, Listed);
  if (listed) return install(scene, sample, listed.items);
  const server = dataOf(last, Ready)?.server;
  // Once a server is described, "none" means that its tools can be searched. Any other next action
  // is taken as a need for authorization.
  if (server) return server.nextAction === "none" ? search(sample) : openPage(scene, server.serverId);

  // The "#" keeps longer names out: for a tool called "report", "x#report" matches and
  // "x#sales-report" doesn't.
  const found = dataOf(last, Found)?.items.find(({ name }) => name.endsWith(`#${sample.tool}`));
  if (found) return [call("tool_get", { toolNames: [found.name] })];
  // The step before asked for one name, so the first key is the tool to call. Without a key the
  // result is tried as the outcome of a call.
  const [toolName] = Object.keys(dataOf(last, Described)?.tools ?? {});
  if (toolName) return [call("tool_action", { toolName, arguments: sample.args })];
  const called = dataOf(last, Called);
  return called && [answer(sample.tell(called.structuredContent))];
}

function install(scene: Scene, sample: McpSample, servers: McpServerStatus[]): ModelChunk[] {
  const { name, transport, authentication } = sample;
  // The same transport wins over the same name, so a server that goes by another name is reused
  // and not added twice. One found by name alone may have another transport, which the update
  // below replaces.
  const server = servers.find((it) => isEqual(it.transport, transport)) ?? servers.find((it) => it.name === name);
  sample.provide?.();
  if (!server) {
    return [
      remark(scene.say(`I'll add “${name}”.`, `我来添加“${name}”。`)),
      setUp(scene, "create", { name, transport, authentication }),
    ];
  }
  // The revision just listed goes along with the update, to say which configuration the change is
  // based on.
  const { serverId, configRevision: expectedConfigRevision } = server;
  if (!server.enabled || !isEqual(server.transport, transport)) {
    return [setUp(scene, "update", { serverId, expectedConfigRevision, transport, enabled: true })];
  }
  // Also when it is authorized already: that is what the user asked to see.
  if (authentication.kind === "oauth") return openPage(scene, serverId);
  // A local server that needs nothing skips the refresh. Otherwise the refreshed server comes back
  // through nextStep.
  return server.nextAction === "none" ? search(sample) : [setUp(scene, "refresh", { serverId })];
}

function authorize(scene: Scene, last: ToolResultPart): ModelChunk[] | undefined {
  const { results } = scene;
  // The newest attempt is sought among all results, since the last one may be the user's answer,
  // which doesn't carry the attempt.
  const begun = results.flatMap((result) => dataOf(result, Authorizing) ?? []).at(-1);
  if (begun?.oauthAttempt.status !== "pending") return undefined;
  const { serverId, oauthAttempt } = begun;
  // Stays undefined for a skipped question and for a result that is no answer, so neither counts
  // as "done" or "reopen".
  const choice = dataOf(last, Answered)?.answers[0]?.selectedOptionIds?.[0];
  if (choice === "done") return [setUp(scene, "complete_oauth", { serverId, oauthAttemptId: oauthAttempt.attemptId })];
  // A page has just been opened, so the user is asked before the attempt is completed.
  if (last.toolName === "mcp_setup" && last.ok) return [askToAuthorize(scene)];
  const asked = results.filter(({ toolName }) => toolName === "request_user_waiting").length;
  // "cancel" and a skipped question end here with undefined, as does the third question unless its
  // answer is "done".
  return (choice === "reopen" || !last.ok) && asked < MOST_PAGE_OPENINGS ? openPage(scene, serverId) : undefined;
}

const openPage = (scene: Scene, serverId: string) => [
  remark(scene.say("It needs your authorization, so I'll open its page.", "它需要你的授权，我来打开授权页面。")),
  setUp(scene, "begin_oauth", { serverId }),
];

/**
 * authorize looks for the ids "done" and "reopen". "cancel" needs no branch there, because it
 * falls through to the end.
 */
function askToAuthorize({ say }: Scene): ModelChunk {
  const card = {
    id: "authorization",
    title: say("Have you allowed access in your browser?", "你已在浏览器中完成授权了吗？"),
    description: say(
      "The page runs on this computer, so your browser may warn about its certificate.",
      "该页面运行在本机，浏览器可能会提示证书不受信任。",
    ),
    selectionMode: "single",
    options: [
      { id: "done", label: say("Yes, go on", "已完成，继续"), isRecommended: true },
      { id: "reopen", label: say("Open the page again", "重新打开页面") },
      { id: "cancel", label: say("Not now", "暂不授权") },
    ],
  };
  return call("request_user_waiting", { cards: [card] });
}

const search = ({ tool }: McpSample) => [call("tool_search", { query: tool })];

/**
 * The key joins the turn with the number of results so far: turn "t1" with two results gives
 * "t1-2". Repeating a step therefore repeats its key, and the next step gets a new one.
 */
function setUp({ input, results }: Scene, action: string, details: object): ModelChunk {
  return call("mcp_setup", { action, idempotencyKey: `${input.turnId}-${results.length}`, ...details });
}

function whyNot({ say }: Scene, { ok, toolName, errorText }: ToolResultPart): string {
  if (errorText) return say(`I couldn't use the MCP server. ${errorText}`, `MCP 服务没能用上。${errorText}`);
  // A question that was answered and still led nowhere counts as a refusal, like a failure without
  // error text.
  if (!ok || toolName === "request_user_waiting") {
    return say("Without your permission I'll leave it at that.", "未获得你的许可，我就先到这里。");
  }
  return say("The MCP server isn't ready yet. Please try again shortly.", "MCP 服务尚未就绪，请稍后再试。");
}

function dataOf<Data>({ output }: ToolResultPart, record: Check<Data>): Data | undefined {
  // Object() turns a null or undefined output into an empty object, so reading its data can't
  // throw and the check decides.
  const read = check(record, Object(output).data);
  return read.ok ? read.value : undefined;
}
