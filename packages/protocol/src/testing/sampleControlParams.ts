/*
 * Holds one sample of valid params for each action of each control resource, as a table to look up
 * by resource and then action. Tests can walk it to try every operation, or drop a key from a
 * sample and expect a failure. Samples that need the same keys share the small objects at the top,
 * either as they are or spread with more keys.
 */
import type { ControlResource } from "../control/controlNames.ts";
import type { ControlActionOf, ControlParams } from "../control/controlOperations.ts";

/**
 * Many entries hold this very object, not a copy. A test that changes a sample in place would
 * change the others too, so spread it first.
 */
const id = { id: "id-1" };
/**
 * Enough by itself for most plugin actions; only setEnabled and state add a key.
 */
const plugin = { name: "lark" };
/**
 * Shared by board.read and the boardTree actions that work on an existing node.
 */
const node = { nodeId: "node-1" };
const session = { sessionId: "session-1" };
/**
 * For the mcp actions that also name the config revision they expect. refresh takes no revision
 * and get only the server, so those two are written out instead of spreading this.
 */
const mcpChange = { serverId: "server-1", idempotencyKey: "key-1", expectedConfigRevision: 1 };

/** For each pair, params that pass and from which no key can be left out. */
export const sampleControlParams: {
  /**
   * The mapped type asks for every action of every resource, so a new one doesn't compile until it
   * has a sample here. It can't hold the rule that no key may be left out: a needless optional key
   * would still compile, so that has to be kept by hand.
   */
  [Resource in ControlResource]: { [Action in ControlActionOf<Resource>]: ControlParams<Resource, Action> };
} = {
  session: {
    create: { agentId: "agent-1", channel: "cron", sessionKey: "task-1" },
    get: id,
    update: { ...id, name: "Orders" },
    delete: id,
    list: {},
    start: id,
    stop: id,
  },
  cronTask: {
    create: {
      name: "Weekly report",
      cron: "0 9 * * 1",
      requestTemplate: { input: "Report on last week" },
      sessionPolicy: "new_session_per_run",
      modelRef: "auto",
    },
    get: id,
    update: { ...id, cron: null },
    delete: id,
    list: {},
    runNow: id,
    pause: id,
    resume: id,
    assistRequestTemplateFromSession: session,
  },
  cronTaskExecution: { list: {}, get: id },
  channel: {
    create: { ...id, kind: "telegram", telegram: { botToken: "sample" } },
    get: id,
    update: { ...id, enabled: false },
    delete: id,
    list: {},
  },
  mcp: {
    create: {
      idempotencyKey: "key-1",
      transport: { kind: "stdio", command: "node" },
      authentication: { kind: "none" },
    },
    get: { serverId: "server-1" },
    update: mcpChange,
    setEnabled: { ...mcpChange, enabled: false },
    refresh: { serverId: "server-1", idempotencyKey: "key-1" },
    delete: mcpChange,
    list: {},
  },
  agent: { create: {}, get: id, update: { ...id, tools: [] }, delete: id, list: {} },
  memory: { get: id, update: { ...id, status: "superseded" }, delete: id, list: {}, getFlags: {}, setFlags: {} },
  skill: {
    list: {},
    get: { name: "report" },
    getAccess: {},
    create: { source: "Korvane", name: "report", skillPath: "/skills/report/SKILL.md", targetName: "report-copy" },
    delete: { name: "report" },
    setEnabled: { name: "report", enabled: false, source: "personal" },
    rename: { oldName: "report", newName: "weekly-report" },
  },
  skillSync: { sync: { target: "app", appCode: "ADS" }, getStatus: {}, cancel: {} },
  personalization: { get: { field: "style" }, update: { field: "instructions", value: "" } },
  preference: { update: { uiLocale: "zh-Hans" } },
  board: {
    list: {},
    read: node,
    publish: { mode: "create", name: "Sales", markdown: "# Sales", ...session },
    validateSql: { sql: "select 1" },
  },
  boardTree: {
    getSnapshot: {},
    getRecentOpenNodes: {},
    getNodeDetail: node,
    searchNodes: { query: "sales" },
    openNode: node,
    createNode: { parentNodeId: null, name: "Sales" },
    renameNode: { ...node, name: "Sales" },
    moveNode: { ...node, targetParentNodeId: null, targetIndex: 0 },
    deleteNode: node,
  },
  boardTemplate: { list: {} },
  boardInstall: {
    getSourceInfo: { fileName: "sales.md", sourceOwnerUserId: "account-2" },
    installDashboard: { fileName: "sales.md", name: "Sales", parentNodeId: null },
    startBatchInstall: { items: [{ templateCode: "sales", name: "Sales", parentNodeId: null }] },
    getBatchInstallStatus: { jobId: "job-1" },
  },
  model: { get: {}, list: {}, set: { modelRef: "auto" }, setAuto: { enabled: true }, validate: { modelRef: "auto" } },
  toolPresentation: { get: {} },
  plugin: {
    list: {},
    setEnabled: { ...plugin, enabled: true },
    checkHealth: plugin,
    checkUpdate: plugin,
    state: { ...plugin, state: "installed" },
    getUserProfile: plugin,
    setUserProfile: plugin,
    installPreflight: plugin,
  },
  inbox: {
    list: {},
    getUnreadCount: {},
    openBySession: session,
    defer: { ids: ["inbox-1"] },
    ignore: { ids: ["inbox-1"] },
    clearUnread: {},
  },
  inboxRuntime: { setFocusedSession: { viewerId: "window-1", viewerSource: "desktop", sessionId: null } },
};
