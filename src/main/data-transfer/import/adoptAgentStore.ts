import { statSync } from "node:fs";
import { dirname, isAbsolute, join, resolve, sep } from "node:path";
import { STORE_STEPS } from "@korvane/agent-core/store";
import { closeDatabase, createDatabase, type Database } from "@korvane/db";
import { BackupArchiveError } from "../archive/backupManifest.ts";
import { dropTriggers } from "./dropTriggers.ts";

/** They belong to folders of another computer. */
const PROJECT_COLUMNS = [
  "requested_project_id",
  "requested_project_name",
  "effective_project_id",
  "effective_project_name",
  "project_binding_mode",
];

interface SessionRow {
  id: string;
  workspace_root: string;
  workspace_scope: string | null;
}

/**
 * Makes a staged "store.sqlite" ready for the place where it is going to lie. Its tables may say that a change which they
 * don't like is skipped: with "OR ABORT" it ends the import.
 */
export function adoptAgentStore(stagedPath: string, finalPath: string): void {
  const store = createDatabase(stagedPath);
  try {
    store.transaction(() => {
      // One could turn the new paths back.
      dropTriggers(store);
      rewriteWorkspaces(store, dirname(finalPath));
      requireOwnTables(store);
      // They prove which MCP servers were set up on this computer, whose commands may start. These came from outside.
      if (columnsOf(store, "mcp_operation").length > 0) store.exec("DELETE FROM mcp_operation");
      withdrawLeaves(store, dirname(finalPath));
    })();
  } finally {
    closeDatabase(store);
  }
}

/** In others, a column could be computed or change by itself, and so bring back what is taken out here. */
function requireOwnTables(store: Database): void {
  const own = createDatabase(":memory:");
  try {
    for (const step of STORE_STEPS.slice(0, Number(store.pragma("user_version", { simple: true })))) own.exec(step);
    const query = "SELECT encoding || sql FROM sqlite_schema, pragma_encoding WHERE name = ? COLLATE NOCASE";
    for (const table of ["session", "cron_task", "turn_record", "message_part", "mcp_operation"]) {
      const [theirs, ours] = [store, own].map((database) =>
        String(database.prepare(query).pluck().get(table)).replace(/\s/g, ""),
      );
      if (theirs !== ours) throw new BackupArchiveError("Backup holds a foreign Agent store");
    }
  } finally {
    closeDatabase(own);
  }
}

/** Nobody on this computer has said that a session may act unasked, what a task's runs may do, or where they may write. */
function withdrawLeaves(store: Database, companyHome: string): void {
  store.function("withoutLeave", (json: string) => withoutLeave(json, companyHome));
  // JSON may spell a letter by its number.
  store.function("mayGiveLeave", (json: string) => Number(/allowed|reference-ref|\\u/.test(json)));
  for (const [table, column, condition] of [
    ["session", "state", "state IS NOT NULL"],
    ["cron_task", "state", "state IS NOT NULL"],
    ["turn_record", "record", "kind = 'input_file'"],
    ["message_part", "part", "mayGiveLeave(part)"],
  ] as const) {
    if (!columnsOf(store, table).includes(column)) continue;
    store.exec(`UPDATE OR ABORT ${table} SET ${column} = withoutLeave(${column}) WHERE ${condition}`);
  }
  // What a yes to an open question would stand for.
  if (columnsOf(store, "turn_record").length > 0) store.exec("DELETE FROM turn_record WHERE kind = 'offered_leave'");
}

function withoutLeave(json: string, companyHome: string): string {
  // The agent's spelling of paths in its own folder.
  const [own, home] = [".\\/", JSON.stringify(companyHome + sep).slice(1, -1)];
  const {
    authorizationPreference: _preference,
    leaves: _leaves,
    // A backup is text from outside.
    holdsOutsideText: _isOutside,
    ...state
  } = JSON.parse(json.replaceAll(own, () => home));
  if (state.requestTemplate) {
    Object.assign(state, { isImported: true, boundSessionId: null });
    // It may have run since, here or on the other computer. The agent plans its times from now on.
    delete state.next;
  }
  const { references, data } = state.requestTemplate ?? {};
  // That is no place. The task says so, and the person chooses the folder again.
  if (data?.project) data.project.projectPath = `…/${data.project.projectPath}`;
  // Nor is an attached folder: the agent may read whatever lies in one.
  for (const file of [state, references, data?.context?.files].flat()) {
    for (const name of ["path", "filePath", "locator"])
      if (isFolder(file?.[name])) file[name] = `/…${resolve(file[name])}`;
  }
  // The thread still shows that it was allowed. The agent goes by the action that was chosen.
  if (state.type === "action-approval" && state.authorizationStatus === "allowed") delete state.preview?.actions;
  return JSON.stringify(state).replaceAll(home, own);
}

function isFolder(path: unknown): path is string {
  if (typeof path !== "string" || !isAbsolute(path)) return false;
  const place = resolve(path);
  // Merely looking at a share of another machine tells its server who the user is, and waits for one that is off.
  if (place.startsWith("\\\\")) return true;
  try {
    return statSync(place, { throwIfNoEntry: false })?.isDirectory() === true;
  } catch {
    return false;
  }
}

/** The agent writes where these say, and that must be in the company's folder of this computer. */
export function rewriteWorkspaces(
  store: Database,
  companyHome: string,
  isForeign: (workspaceRoot: string) => boolean = () => true,
): void {
  const workspace = join(companyHome, "workspace");
  if (columnsOf(store, "agent").length > 0)
    store.prepare("UPDATE OR ABORT agent SET workspace = ? WHERE is_default = 1").run(workspace);

  const columns = columnsOf(store, "session");
  if (!["id", "workspace_root", "workspace_scope"].every((name) => columns.includes(name))) return;
  const unbind = PROJECT_COLUMNS.filter((name) => columns.includes(name)).map((name) => `, ${name} = NULL`);
  const move = store.prepare("UPDATE OR ABORT session SET workspace_root = ?, workspace_scope = ? WHERE id = ?");
  const moveFromProject = store.prepare(
    `UPDATE OR ABORT session SET workspace_root = ?, workspace_scope = ?${unbind.join("")} WHERE id = ?`,
  );
  const sessions = store
    .prepare<[], SessionRow>("SELECT id, workspace_root, workspace_scope FROM session WHERE trim(workspace_root) <> ''")
    .all();
  for (const { id, workspace_root: root, workspace_scope: scope } of sessions) {
    if (!isForeign(root)) continue;
    const update = scope === "project" ? moveFromProject : move;
    if (scope === "legacy_shared") update.run(workspace, scope, id);
    else update.run(resolveImportedSessionWorkspace(companyHome, id), "session", id);
  }
}

const columnsOf = (store: Database, table: string) =>
  store.prepare("SELECT name FROM pragma_table_info(?)").pluck().all(table);

/** Where a session from another computer goes on writing. */
export function resolveImportedSessionWorkspace(companyHome: string, sessionId: string): string {
  const id = sessionId.trim();
  if (id === "" || id === "." || id === ".." || isAbsolute(id) || /[/\\]/.test(id)) {
    throw Object.assign(new Error("Imported Agent session has an unsafe id"), { code: "UNSAFE_SESSION_ID" });
  }
  return join(companyHome, "sessions", id);
}
