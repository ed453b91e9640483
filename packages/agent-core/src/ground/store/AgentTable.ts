/*
 * Keeps agents as rows of the agent table and turns them back into checked definitions. Name,
 * workspace and the default flag have columns of their own, while the other fields share one JSON
 * text in state. Saving and reading mirror each other: a workspace inside the company's folder is
 * written relative to it and made absolute again when it is read.
 */
import { relative, resolve } from "node:path";
import { isInside } from "@korvane/files";
import { AgentDefinition, checked } from "@korvane/protocol";
import type { CompanyFolder } from "./CompanyFolder.ts";
import type { Sql } from "./Sql.ts";

interface AgentRow {
  id: string;
  name: string | null;
  is_default: number;
  workspace: string | null;
  state: string | null;
}

/** The named agents. The default one comes with the store, and nothing here makes another one the default. */
export class AgentTable {
  constructor(
    private readonly sql: Sql,
    private readonly folder: CompanyFolder,
  ) {}

  find(id: string): AgentDefinition | undefined {
    const row = this.sql.first<AgentRow>("SELECT * FROM agent WHERE id = ?", id);
    return row && this.#read(row);
  }

  /** The default one first, then the oldest. */
  all(): AgentDefinition[] {
    return this.sql.all<AgentRow>("SELECT * FROM agent ORDER BY is_default DESC, rowid").map((row) => this.#read(row));
  }

  save({ id, name, workspace, description, avatar, model, tools, mcp }: Omit<AgentDefinition, "isDefault">): void {
    // An update doesn't touch is_default, so the default agent stays the default when it is saved.
    this.sql.run(
      `INSERT INTO agent (id, name, workspace, state) VALUES (?, ?, ?, ?)
       ON CONFLICT (id) DO UPDATE SET name = excluded.name, workspace = excluded.workspace, state = excluded.state`,
      id,
      name ?? null,
      workspace ? this.#storedPathOf(workspace) : null,
      this.folder.toStoredJson({ description, avatar, model, tools, mcp }),
    );
  }

  isInUse(id: string): boolean {
    const query = `SELECT EXISTS (SELECT 1 FROM session WHERE agent_id = @id)
      OR EXISTS (SELECT 1 FROM cron_task WHERE state ->> 'agentId' = @id)`;
    return this.sql.count(query, { id }) > 0;
  }

  remove(id: string): void {
    this.sql.run("DELETE FROM agent WHERE id = ?", id);
  }

  /** An import moves the company's folder, and rewrites only the default agent's workspace. */
  #storedPathOf(workspace: string): string {
    const path = resolve(this.folder.path, workspace);
    // With /c as the folder, /c/work is stored as "work", and /d/work stays as it is. The folder
    // itself would give an empty text, which #read takes for no workspace, so "." is stored.
    return isInside(this.folder.path, path) ? relative(this.folder.path, path) || "." : path;
  }

  #read({ id, name, is_default, workspace, state }: AgentRow): AgentDefinition {
    const unset = { description: null, avatar: null, model: null, tools: [], mcp: [] };
    // Later entries win: unset fills what the stored state lacks, and the row's own columns
    // overrule the state.
    return checked(AgentDefinition, {
      ...unset,
      ...Object(this.folder.fromStoredJson(state ?? "{}")),
      id,
      name,
      isDefault: is_default === 1,
      workspace: workspace && resolve(this.folder.path, workspace),
    });
  }
}
