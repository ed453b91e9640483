/*
 * Tests control requests and answers through the same checks that the bridge and the agent use.
 * Sample params supply one minimal request for each pair of resource and action, and the tables
 * add the special cases: defaults and conversions, refusals with their exact words, and refusals
 * by path. Much of it rests on one rule: a checked request must pass a second check unchanged,
 * because the agent repeats what the bridge has done. The last tests cover request ids, answers
 * and stored templates.
 */
import { expect, test } from "vitest";
import { check, checked } from "../checkKit.ts";
import { failingPathsOf, issuesOf } from "../testing/issuesOf.ts";
import { sampleControlParams } from "../testing/sampleControlParams.ts";
import { ControlAction } from "./controlNames.ts";
import { controlOperations } from "./controlOperations.ts";
import { AgentControlRequest, ControlRequestMessage } from "./controlRequests.ts";
import { AgentControlResponse } from "./controlResults.ts";
import { controlActionsByResource } from "./controlViews.ts";

/**
 * Splits "cronTask.list" into resource "cronTask" and action "list". The result is untyped enough
 * to carry wrong params or an action that the resource doesn't have, which the refusal tables
 * need.
 */
const request = (pair: string, params: unknown) => {
  const [resource, action] = pair.split(".");
  return { requestId: "r", resource, action, params };
};
/**
 * Flattens the samples into one row per action. A sample that is undefined becomes `{}`, so later
 * code can spread it and list its keys.
 */
const pairs = Object.entries(sampleControlParams).flatMap(([resource, actions]) =>
  Object.entries<object | undefined>(actions).map(([action, params = {}]) => ({
    pair: `${resource}.${action}`,
    params,
  })),
);
const id = "id-1";
const paging = { page: 1, pageSize: 20 };
/**
 * The id equals the skill id, so it doesn't have the "legacy-skill-1:s1" form of a converted text,
 * and its order counts in the sequence check.
 */
const skill = (order: number) => ({ id: `s${order}`, skillId: `s${order}`, order });
const task = sampleControlParams.cronTask.create;
const template = (requestTemplate: object) => ({ id, requestTemplate });
const item = (templateCode: string) => ({ templateCode, name: "Sales", parentNodeId: null });
const board = { markdown: "# Sales", sessionId: "s" };

// Compares the operation table with the samples, so an action added to one of them alone fails
// here.
test("the table holds 93 pairs, and uses every resource and action name", () => {
  const listed = Object.entries(controlActionsByResource).flatMap(([resource, actions]) =>
    actions.map((action) => `${resource}.${action}`),
  );
  // A fixed number on purpose: adding or removing an action means changing it, even when the
  // samples were changed to match.
  expect(listed).toHaveLength(93);
  expect(listed.toSorted()).toEqual(pairs.map(({ pair }) => pair).toSorted());
  // Catches an action name that is declared but that no resource uses.
  expect(new Set(Object.values(controlActionsByResource).flat())).toEqual(new Set(ControlAction.options));
});

// Runs once per sample and needs minimal samples: an optional key in one would make its "without"
// check fail.
test.each(pairs)("$pair takes its params, and refuses fewer, more or none", ({ pair, params }) => {
  const sent = checked(AgentControlRequest, request(pair, params));
  expect(checked(AgentControlRequest, sent), "the agent's check of what the bridge sent").toEqual(sent);
  // A surplus key is reported at the record that holds it, so the path is "params" and not
  // "params.surplus".
  expect(failingPathsOf(AgentControlRequest, request(pair, { ...params, surplus: 1 }))).toEqual(["params"]);
  // Absent params differ from `{}`: other actions without required params still want the empty
  // record, and `memory.getFlags` alone accepts undefined.
  expect(check(AgentControlRequest, request(pair, undefined)).ok).toBe(pair === "memory.getFlags");
  for (const key of Object.keys(params)) {
    const fewer = Object.fromEntries(Object.entries(params).filter(([other]) => other !== key));
    expect(check(AgentControlRequest, request(pair, fewer)).ok, `without ${key}`).toBe(false);
  }
});

// Rows hold the pair, the params as written and the params as sent. In the first template row "
// report " stands second, so it becomes skill "report" with order 2 and id
// "legacy-skill-2:report", null input becomes "", and the empty references are dropped. In the
// next, "a" gets order 1 beside a given skill that also has order 1. The second check still
// passes, because the id "legacy-skill-1:a" marks a converted text and leaves just the given 1 to
// count.
test.each<[string, unknown, unknown]>([
  ["mcp.list", {}, paging],
  ["cronTask.list", {}, paging],
  ["cronTaskExecution.list", {}, {}],
  ["inbox.list", {}, { ...paging, scope: "needs_attention" }],
  ["inbox.defer", { ids: [" a "] }, { ids: ["a"] }],
  ["memory.getFlags", undefined, {}],
  ["skill.list", {}, { queryMode: "name", scope: "all" }],
  ["skillSync.sync", {}, {}],
  ["agent.create", {}, { tools: [], mcp: [] }],
  ["boardTemplate.list", { query: "  " }, { query: "" }],
  [
    "session.create",
    sampleControlParams.session.create,
    { ...sampleControlParams.session.create, authorizationPreference: "request_approval" },
  ],
  ["cronTask.create", { ...task, boundSessionId: null }, { ...task, boundSessionId: null, status: "enabled" }],
  ["cronTask.update", { id, boundSessionId: "s" }, { id, boundSessionId: "s" }],
  [
    "cronTask.update",
    template({ input: null, requestedSkills: [skill(1), " report "], references: [] }),
    template({ input: "", requestedSkills: [skill(1), { id: "legacy-skill-2:report", skillId: "report", order: 2 }] }),
  ],
  [
    "cronTask.update",
    template({ requestedSkills: ["a", skill(1)] }),
    template({ input: "", requestedSkills: [{ id: "legacy-skill-1:a", skillId: "a", order: 1 }, skill(1)] }),
  ],
  [
    "cronTask.update",
    template({ references: ["R"] }),
    template({ input: "", references: [{ kind: "other", title: "R", locatorType: "opaque", locator: "R" }] }),
  ],
  ["channel.update", { id, feishu: { streaming: false } }, { id, feishu: { streaming: false } }],
  [
    "channel.create",
    { id, kind: "telegram", telegram: { botToken: "t" } },
    {
      id,
      kind: "telegram",
      enabled: true,
      telegram: {
        botToken: "t",
        pollIntervalMs: 1500,
        requireMention: true,
        allowFrom: [],
        groupAllowFrom: [],
        allowedChatIds: [],
      },
    },
  ],
])("%s sends the checked form of %j", (pair, params, sent) => {
  const payload = Object.freeze(request(pair, params));
  const checkedParams = (params: unknown) =>
    checked(ControlRequestMessage, { event: "control.request", payload: { ...payload, params } }).payload.params;
  expect(checkedParams(params)).toEqual(sent);
  // Feeds the converted form back in. A conversion that changed its own output, or made something
  // its check refuses, would fail here.
  expect(checkedParams(sent), "the agent checks it again").toEqual(sent);
});

// The third column is the path, a colon and the message. `name: undefined` doesn't count as a
// patch field, and in the batch install row the path ends in 2 because the repeated "A" is the
// third item.
test.each<[string, unknown, string]>([
  ["session.runNow", { id }, "action: session.runNow is not supported"],
  ["session.update", { id, name: undefined }, "params: session.update requires at least one patch field"],
  ["cronTask.update", { id }, "params: cronTask.update requires at least one patch field"],
  ["agent.update", { id }, "params: agent.update requires at least one patch field"],
  ["channel.update", { id }, "params: channel.update requires at least one patch field"],
  [
    "channel.update",
    { id, telegram: {} },
    "params.telegram: channel.update telegram patch requires at least one field",
  ],
  ["channel.update", { id, feishu: {} }, "params.feishu: channel.update feishu patch requires at least one field"],
  [
    "channel.update",
    { id, telegram: { botToken: "t" }, feishu: { appId: "a" } },
    "params: channel.update cannot mix telegram and feishu patches",
  ],
  [
    "cronTask.create",
    { ...task, boundSessionId: "s" },
    "params.boundSessionId: boundSessionId must be empty when sessionPolicy=new_session_per_run",
  ],
  [
    "cronTask.update",
    template({ requestedSkills: [skill(1), skill(3)] }),
    "params.requestTemplate.requestedSkills: requestedSkills.order must be a continuous sequence starting at 1",
  ],
  [
    "cronTask.update",
    template({ input: " " }),
    "params.requestTemplate.input: requestTemplate must include input, requestedSkills, references, or data.context.files",
  ],
  ["plugin.checkHealth", { name: " lark" }, "params.name: name must be kebab-case lowercase"],
  ["inbox.ignore", { ids: [] }, "params.ids: ids must contain at least 1 item"],
  ["board.publish", { ...board, mode: "create" }, "params.name: name or targetNodeId is required when mode=create"],
  ["board.publish", { ...board, mode: "update" }, "params.nodeId: nodeId is required when mode=update"],
  [
    "boardInstall.startBatchInstall",
    { items: [item("A"), item("B"), item("A")] },
    "params.items.2.templateCode: templateCode values must be unique",
  ],
])("%s refuses %j in its own words", (pair, params, issue) => {
  // The one-element list also proves that a single mistake isn't reported twice, for example by
  // both the inner and the outer rule.
  expect(issuesOf(AgentControlRequest, request(pair, params))).toEqual([issue]);
});

// Checks just the place of the failure and leaves the wording free. Several rows sit right past a
// limit, such as a page size of 101 or a limit of 21.
test.each<[string, unknown, string]>([
  ["session.list", { pageSize: 101 }, "pageSize"],
  ["session.create", { ...sampleControlParams.session.create, channel: "desktop" }, "channel"],
  ["session.update", { id, status: "waiting" }, "status"],
  ["personalization.update", { field: "language", value: "fr" }, "value"],
  ["inbox.list", { eventTypes: [] }, "eventTypes"],
  ["boardTree.getRecentOpenNodes", { limit: 21 }, "limit"],
  ["channel.update", { id, telegram: { dmPolicy: "mention" } }, "telegram.dmPolicy"],
  [
    "mcp.update",
    { ...sampleControlParams.mcp.update, transport: { kind: "auto", url: "https://a.example" } },
    "transport.kind",
  ],
])("%s refuses %j", (pair, params, path) => {
  expect(failingPathsOf(AgentControlRequest, request(pair, params))).toEqual([`params.${path}`]);
});

test("a request id must not be blank, and keeps its blanks", () => {
  const list = request("model.list", {});
  expect(issuesOf(AgentControlRequest, { ...list, requestId: "   " })).toEqual([
    "requestId: requestId must not be blank",
  ]);
  // The blanks must survive, since the answer repeats the id and a trimmed one would no longer
  // match the caller's.
  expect(checked(AgentControlRequest, { ...list, requestId: " r " }).requestId).toBe(" r ");
  // The empty path is the request itself, which refuses surplus keys just as its params do.
  expect(failingPathsOf(AgentControlRequest, { ...list, surplus: 1 })).toEqual([""]);
});

test("an answer drops what it doesn't know, but a channel's secret fails it", () => {
  const refusal = {
    requestId: "r",
    resource: "skill",
    action: "get",
    ok: false,
    error: { code: "NOT_FOUND", message: "" },
  };
  // The outer answer record is open: `surplus` is removed and the rest comes through equal.
  expect(checked(AgentControlResponse, { ...refusal, surplus: 1 })).toEqual(refusal);
  // The creation sample still has its bot token; the added status makes it otherwise a full stored
  // record.
  const channel = { ...sampleControlParams.channel.create, connectionStatus: "unknown" };
  // The failure is at "telegram", the strict inner record, which refuses the token instead of
  // dropping it as the open outer record would.
  expect(failingPathsOf(controlOperations.channel.get.answer, channel)).toEqual(["telegram"]);
});

test("a stored task template opens with keys that a new one may not have", () => {
  // `origin` and `data.storeId` are unknown to the strict template for new tasks, yet must come
  // back untouched from a stored one.
  const requestTemplate = { input: "Report", origin: "import", data: { storeId: "s1" } };
  const { answer } = controlOperations.cronTask.assistRequestTemplateFromSession;
  expect(checked(answer, { requestTemplate })).toEqual({ requestTemplate });
});
