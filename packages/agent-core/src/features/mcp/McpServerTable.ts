import type { McpAuthentication, McpTransport } from "@korvane/protocol";
import { isEqual } from "es-toolkit";
import type { CompanyStore } from "../../ground/store/CompanyStore.ts";
import type { SecretBox } from "../../ground/store/SecretBox.ts";
import { allowedCommandOf } from "./allowedCommand.ts";
import { McpFailure, type McpFailureCode } from "./McpFailure.ts";
import { openTransport, sealTransport } from "./secretWords.ts";

export interface McpServer {
  id: string;
  /** Stands in its tools' names, and stays when the server is renamed. */
  key: string;
  name: string;
  enabled: boolean;
  configRevision: number;
  transport: McpTransport;
  /**
   * The command that the user has allowed on this computer, sealed. Another one came with a backup, and is shown
   * before it starts, as is one that is still off.
   */
  allowedCommand?: string;
  /** With each secret sealed. */
  authentication: McpAuthentication;
  /** What its authorization has brought, sealed as a whole. */
  grant: string | null;
  /** Changes with what is called or as whom: by another address, command or key, and by each sign-in. */
  accessId?: string;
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
    private readonly secrets: SecretBox,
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
      this.store.folder.toStoredJson({ ...server, transport: sealTransport(server.transport, this.secrets) }),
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
    if (this.#loaded) return this.#loaded;
    const { sql, folder } = this.store;
    const stored = sql
      .all<{ record: string }>("SELECT record FROM mcp_server ORDER BY rowid")
      .map(({ record }) => folder.fromStoredJson(record) as McpServer);
    const opened = stored.map((it) => ({ ...it, transport: openTransport(it.transport, this.secrets) }));
    this.#loaded = new Map(opened.map((server) => [server.id, server]));
    // Earlier versions kept the secrets among a command's arguments in the clear, and no word of what was allowed.
    for (const { id, transport, allowedCommand } of stored) {
      const server = this.require(id);
      if (transport.kind === "stdio" && allowedCommand === undefined) {
        const isAllowed = server.enabled && this.#wasSetUpHere(id);
        this.save({ ...server, allowedCommand: isAllowed ? allowedCommandOf(server.transport, this.secrets) : "" });
      } else if (!isEqual(transport, sealTransport(transport, this.secrets))) this.save(server);
    }
    return this.#loaded;
  }

  /** Each change of a server has left a fingerprint that only this computer can open. */
  #wasSetUpHere(id: string): boolean {
    const query = "SELECT fingerprint FROM mcp_operation WHERE instr(record, ?)";
    const changes = this.store.sql.all<{ fingerprint: string }>(query, JSON.stringify(id));
    return changes.some(({ fingerprint }) => this.secrets.open(fingerprint) !== undefined);
  }
}

export const remoteNameOf = (server: McpServer, tool: McpTool) => `mcp:${server.key}#${tool.name}`;
