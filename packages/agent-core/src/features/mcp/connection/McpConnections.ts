import { join, resolve } from "node:path";
import type { CallToolResult } from "@modelcontextprotocol/sdk/types.js";
import { isEqual } from "es-toolkit";
import type { ContextServices } from "../../../ground/context/ContextServices.ts";
import { allowedCommandOf, isAllowedHere } from "../allowedCommand.ts";
import { McpFailure } from "../McpFailure.ts";
import type { McpServer, McpServerTable, McpTool } from "../McpServerTable.ts";
import type { Grants } from "../oauth/Grants.ts";
import { lostSecrets, requireAuthentication } from "../sealedAuthentication.ts";
import { holdsSealedWords } from "../secretWords.ts";
import type { ServerConnection } from "./ServerConnection.ts";

export type ConnectionState = "closed" | "connecting" | "available";

interface Line {
  state: Exclude<ConnectionState, "closed">;
  ending: AbortController;
  ready: Promise<ServerConnection>;
  /** How many are at work. */
  calls: number;
}

/** At most one connection to each server: opened when it is needed, and again after it was lost. */
export class McpConnections {
  readonly #lines = new Map<string, Line>();

  constructor(
    private readonly services: ContextServices,
    private readonly table: McpServerTable,
    private readonly grants: Grants,
  ) {
    services.life.addEventListener("abort", () => {
      for (const serverId of [...this.#lines.keys()]) this.close(serverId);
    });
  }

  stateOf(serverId: string): ConnectionState {
    return this.#lines.get(serverId)?.state ?? "closed";
  }

  /** Where a command runs. */
  folderOf({ transport }: McpServer): string | undefined {
    return transport.kind === "stdio" ? resolve(this.#workspace, transport.cwd ?? ".") : undefined;
  }

  /** The user has seen what it runs. */
  allow(serverId: string): void {
    const { secrets } = this.services;
    const server = this.table.require(serverId);
    if (isAllowedHere(server, secrets)) return;
    this.table.update(serverId, { allowedCommand: allowedCommandOf(server.transport, secrets) });
  }

  /** Has the server list its tools anew. A connection that still works is kept, with the calls that run on it. */
  async refresh(serverId: string): Promise<void> {
    const line = this.#lines.get(serverId);
    if (line?.state === "available") {
      try {
        return await this.#readCatalog(serverId, await line.ready, line.ending.signal);
      } catch (error) {
        if (!(error instanceof McpFailure) || error.code === "MCP_OPERATION_SUPERSEDED") throw error;
        this.#lose(serverId, line.ending, error);
      }
    }
    await this.#lineTo(serverId).ready;
  }

  /** `tool` is what the model knew when it chose the arguments. Whatever comes back, the call goes out only once. */
  async call(
    serverId: string,
    tool: McpTool,
    args: Record<string, unknown>,
    signal: AbortSignal,
  ): Promise<CallToolResult> {
    const line = await this.#takeLineTo(serverId);
    try {
      const connection = await line.ready;
      const current = this.table.require(serverId).catalog?.tools.find(({ name }) => name === tool.name);
      if (!current) throw new McpFailure("MCP_TOOL_NOT_FOUND");
      if (!isEqual(current.inputSchema, tool.inputSchema)) throw new McpFailure("MCP_TOOL_SCHEMA_CHANGED");
      return await connection.callTool(tool.name, args, signal).catch((error) => {
        // Another call that is at work would end unanswered.
        if (error instanceof McpFailure && line.calls === 1) this.#lose(serverId, line.ending, error);
        throw error;
      });
    } finally {
      line.calls--;
    }
  }

  close(serverId: string): void {
    const line = this.#lines.get(serverId);
    this.#lines.delete(serverId);
    line?.ending.abort(new McpFailure("MCP_OPERATION_SUPERSEDED"));
  }

  /** Asks before the call, since afterwards nobody could tell whether it was carried out. */
  async #takeLineTo(serverId: string): Promise<Line> {
    const isNew = !this.#lines.has(serverId);
    let line = this.#lineTo(serverId);
    const isOpen = isNew || line.calls > 0 || (await (await line.ready).isOpen());
    // A line on which another call has begun meanwhile is good enough, whatever the server thinks of the question.
    if (!isOpen && line.calls === 0) {
      this.#lose(serverId, line.ending, new McpFailure("MCP_CONNECTION_UNAVAILABLE"));
      line = this.#lineTo(serverId);
    }
    line.calls++;
    return line;
  }

  get #workspace(): string {
    return join(this.services.store.folder.path, "workspace");
  }

  #lineTo(serverId: string): Line {
    this.services.life.throwIfAborted();
    const open = this.#lines.get(serverId);
    if (open) return open;
    if (!this.table.require(serverId).enabled) throw new McpFailure("MCP_SERVER_DISABLED");
    const ending = new AbortController();
    const ready = this.#connect(serverId, ending).then(
      (connection) => {
        line.state = "available";
        return connection;
      },
      (error) => {
        this.#lose(serverId, ending, error);
        throw ending.signal.reason;
      },
    );
    const line: Line = { state: "connecting", ending, ready, calls: 0 };
    this.#lines.set(serverId, line);
    return line;
  }

  async #connect(serverId: string, ending: AbortController): Promise<ServerConnection> {
    const { secrets, surroundings } = this.services;
    const { signal } = ending;
    const { ServerConnection } = await import("./ServerConnection.ts");
    signal.throwIfAborted();
    const server = this.table.require(serverId);
    const { transport, authentication } = server;
    if (!isAllowedHere(server, secrets)) throw new McpFailure("MCP_CONFIGURATION_INVALID", "its command isn't allowed");
    if (holdsSealedWords(transport)) throw lostSecrets();
    const connection = new ServerConnection({
      transport,
      bindings: requireAuthentication(authentication, secrets).staticBindings ?? [],
      accessToken:
        authentication.kind === "oauth" ? (refused) => this.grants.accessToken(serverId, refused) : undefined,
      onScopesMissing: (scopes) => !signal.aborted && this.grants.noteMissingScopes(serverId, scopes),
      workspace: this.#workspace,
      version: surroundings.settings.version ?? "0",
      signal,
      onLost: (failure) => this.#lose(serverId, ending, failure),
      onToolsChanged: () =>
        void this.#readCatalog(serverId, connection, signal).catch((error) => this.#lose(serverId, ending, error)),
    });
    await connection.open();
    await this.#readCatalog(serverId, connection, signal);
    return connection;
  }

  async #readCatalog(serverId: string, connection: ServerConnection, signal: AbortSignal): Promise<void> {
    const tools = await connection.listTools();
    signal.throwIfAborted();
    const { catalog: known, lastError } = this.table.require(serverId);
    const catalog = isEqual(known?.tools, tools) ? known : { generationId: this.services.surroundings.newId(), tools };
    if (catalog !== known || lastError) this.table.update(serverId, { catalog, lastError: null });
  }

  /** The first reason counts: a connection that we closed ourselves is no failure of the server. */
  #lose(serverId: string, ending: AbortController, error: unknown): void {
    if (ending.signal.aborted) return;
    this.#lines.delete(serverId);
    ending.abort(error);
    const code = error instanceof McpFailure ? error.code : "MCP_CONNECTION_UNAVAILABLE";
    this.table.update(serverId, { lastError: code });
    this.services.log.warn("mcp connection lost", { serverId, code });
  }
}
