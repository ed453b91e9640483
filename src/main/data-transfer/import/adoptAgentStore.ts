import { dirname, isAbsolute, join } from "node:path";
import { closeDatabase, createDatabase, type Database } from "@korvane/db";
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

/** Makes a staged "store.sqlite" ready for the place where it is going to lie. */
export function adoptAgentStore(stagedPath: string, finalPath: string): void {
  const store = createDatabase(stagedPath);
  try {
    store.transaction(() => {
      // One could turn the new paths back.
      dropTriggers(store);
      rewriteWorkspaces(store, dirname(finalPath));
      // They prove which MCP servers were set up on this computer, whose commands may start. These came from outside.
      if (columnsOf(store, "mcp_operation").length > 0) store.exec("DELETE FROM mcp_operation");
    })();
  } finally {
    closeDatabase(store);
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
    store.prepare("UPDATE agent SET workspace = ? WHERE is_default = 1").run(workspace);

  const columns = columnsOf(store, "session");
  if (!["id", "workspace_root", "workspace_scope"].every((name) => columns.includes(name))) return;
  const unbind = PROJECT_COLUMNS.filter((name) => columns.includes(name)).map((name) => `, ${name} = NULL`);
  const move = store.prepare("UPDATE session SET workspace_root = ?, workspace_scope = ? WHERE id = ?");
  const moveFromProject = store.prepare(
    `UPDATE session SET workspace_root = ?, workspace_scope = ?${unbind.join("")} WHERE id = ?`,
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
