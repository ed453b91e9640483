import type { McpAuthentication, McpTransport } from "@korvane/protocol";
import type { CompanyStore } from "../../ground/store/CompanyStore.ts";
import { McpFailure, type McpFailureCode } from "./McpFailure.ts";

export interface McpServer {
  id: string;
  /** Stands in its tools' names, and stays when the server is renamed. */
  key: string;
  name: string;
  enabled: boolean;
  configRevision: number;
  transport: McpTransport;
  /** With each secret sealed. */
  authentication: McpAuthentication;
  /** What its authorization has brought, sealed as a whole. */
  grant: string | null;
  /** As the server last listed them: it needn't run for its tools to be found. */
  catalog: { generationId: string; tools: McpTool[] } | null;
  lastError: McpFailureCode | null;
}

export interface McpTool {
  name: string;
  title: string | null;
  description: string;
  inputSchema: unknown;
}

/** Read once, at first use. Records are replaced, never changed in place. */
export class McpServerTable {
  #loaded: Map<string, McpServer> | undefined;

  constructor(
    private readonly store: CompanyStore,
    private readonly onDidChange: () => void,
  ) {}

  /** Oldest first. */
  all(): McpServer[] {
    return [...this.#byId().values()];
  }

  find(id: string): McpServer | undefined {
    return this.#byId().get(id);
  }

  require(id: string): McpServer {
    const server = this.find(id);
    if (!server) throw new McpFailure("MCP_SERVER_NOT_FOUND");
    return server;
  }

  save(server: McpServer): void {
    this.store.sql.run(
      "INSERT INTO mcp_server (id, record) VALUES (?, ?) ON CONFLICT (id) DO UPDATE SET record = excluded.record",
      server.id,
      this.store.folder.toStoredJson(server),
    );
    this.#byId().set(server.id, server);
    this.onDidChange();
  }

  update(id: string, changes: Partial<McpServer>): void {
    this.save({ ...this.require(id), ...changes });
  }

  delete(id: string): void {
    this.store.sql.run("DELETE FROM mcp_server WHERE id = ?", id);
    this.#byId().delete(id);
    this.onDidChange();
  }

  #byId(): Map<string, McpServer> {
    const { sql, folder } = this.store;
    this.#loaded ??= new Map(
      sql
        .all<{ id: string; record: string }>("SELECT id, record FROM mcp_server ORDER BY rowid")
        .map(({ id, record }) => [id, folder.fromStoredJson(record) as McpServer]),
    );
    return this.#loaded;
  }
}

export const remoteNameOf = (server: McpServer, tool: McpTool) => `mcp:${server.key}#${tool.name}`;
