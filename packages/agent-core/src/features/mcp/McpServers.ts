import type {
  McpAuthentication,
  McpOperation,
  McpServerInstallResult,
  McpServerPage,
  McpServerStatus,
  McpTransport,
} from "@korvane/protocol";
import { isEqual } from "es-toolkit";
import type { ContextServices } from "../../ground/context/ContextServices.ts";
import { allowedCommandOf } from "./allowedCommand.ts";
import type { McpConnections } from "./connection/McpConnections.ts";
import { McpFailure } from "./McpFailure.ts";
import type { KeyedRequest, McpOperations, OperationPlan } from "./McpOperations.ts";
import type { McpServer, McpServerTable } from "./McpServerTable.ts";
import type { Grants } from "./oauth/Grants.ts";
import { requireUsable } from "./requireUsable.ts";
import { openAuthentication, sealAuthentication } from "./sealedAuthentication.ts";
import { holdsSealedWords, sealTransport } from "./secretWords.ts";
import { serverStatusOf } from "./serverStatusOf.ts";

export interface McpParts {
  table: McpServerTable;
  operations: McpOperations;
  connections: McpConnections;
  grants: Grants;
}

export interface ServerConfiguration {
  name?: string;
  transport: McpTransport;
  authentication: McpAuthentication;
  enabled?: boolean;
}

export interface ServerAtRevision {
  serverId: string;
  expectedConfigRevision: number;
}

/** What pages and model can do to the servers. A change is stored at once; its operation then tries the connection. */
export class McpServers {
  constructor(
    private readonly services: ContextServices,
    private readonly parts: McpParts,
  ) {}

  status(serverId: string): McpServerStatus {
    const { table, operations, connections, grants } = this.parts;
    const server = table.require(serverId);
    const { secrets } = this.services;
    // The model may hand a sealed argument back, with another one beside it.
    return serverStatusOf(
      { ...server, transport: sealTransport(server.transport, secrets) },
      {
        hasLostSecrets: holdsSealedWords(server.transport) || !openAuthentication(server.authentication, secrets),
        authorization: grants.standingOf(serverId),
        connection: connections.stateOf(serverId),
        activeOperation: operations.activeOf(serverId),
      },
    );
  }

  list({ page = 1, pageSize = 20 }: { page?: number; pageSize?: number }): McpServerPage {
    const all = this.parts.table.all();
    const items = all.slice((page - 1) * pageSize, page * pageSize).map(({ id }) => this.status(id));
    return { items, page, pageSize, total: all.length };
  }

  create(request: KeyedRequest, wanted: ServerConfiguration, mayReplace = false): McpServerInstallResult {
    const { operations } = this.parts;
    const installed = !operations.retryOf(request) && this.installedAs(wanted, mayReplace);
    if (installed) return installed;
    const { operation } = operations.once(request, () => ({ kind: "create", ...this.install(wanted) }));
    return { status: "accepted", serverId: operation.serverId ?? "", operation };
  }

  /** The answer when there is nothing to install, or when the user has to agree first. */
  installedAs({ transport, authentication }: ServerConfiguration, mayReplace: boolean) {
    const same = this.#withTransport(transport);
    if (!same) return undefined;
    const found = { serverId: same.id, server: this.status(same.id) };
    if (this.#hasAuthentication(same, authentication)) return { status: "already_installed", ...found } as const;
    if (mayReplace || !this.wouldLoseCredentials(same.id, authentication)) return undefined;
    return { status: "confirmation_required", reason: "authentication_replacement", ...found } as const;
  }

  wouldLoseCredentials(serverId: string, replacement: McpAuthentication): boolean {
    const server = this.parts.table.require(serverId);
    const held = openAuthentication(server.authentication, this.services.secrets);
    const holdsSome = Boolean(held && (held.kind === "oauth" || held.staticBindings?.length));
    return holdsSome && !this.#hasAuthentication(server, replacement);
  }

  /**
   * For an operation under way. A server with the same transport takes the new authentication instead. One of the same name
   * that has only failed so far gives way to the next try, with a key or a folder put right.
   */
  install(wanted: ServerConfiguration): Pick<OperationPlan, "serverId" | "work"> {
    const { transport, authentication, enabled = true } = wanted;
    const hasFailed = ({ name, catalog, lastError }: McpServer) => name === wanted.name && !catalog && lastError;
    const earlier = this.#withTransport(transport) ?? this.parts.table.all().find(hasFailed);
    if (earlier) return this.#reconfigure(earlier, { transport, authentication });
    const { secrets, surroundings } = this.services;
    const name = wanted.name ?? (transport.kind === "stdio" ? undefined : new URL(transport.url).host);
    if (!name) throw new McpFailure("MCP_CONFIGURATION_INVALID", "a stdio server needs a name");
    return this.#save({
      id: `mcp_${surroundings.newId()}`,
      key: this.#freeKey(name),
      name,
      enabled,
      configRevision: 1,
      transport,
      authentication: sealAuthentication(authentication, secrets),
      grant: null,
      catalog: null,
      lastError: null,
    });
  }

  change(
    request: KeyedRequest & ServerAtRevision,
    kind: "configure" | "set_enabled",
    changes: Partial<ServerConfiguration>,
  ): McpOperation {
    const change = () => ({ kind, ...this.#reconfigure(this.requireAt(request), changes) });
    return this.parts.operations.once(request, change).operation;
  }

  refresh(request: KeyedRequest & { serverId: string }): McpOperation {
    const { table, operations, connections } = this.parts;
    const { serverId } = request;
    return operations.once(request, () => {
      if (!table.require(serverId).enabled) throw new McpFailure("MCP_SERVER_DISABLED");
      connections.allow(serverId);
      return { kind: "refresh", serverId, work: () => connections.refresh(serverId) };
    }).operation;
  }

  delete(request: KeyedRequest & ServerAtRevision): McpOperation {
    const { table, operations, connections } = this.parts;
    return operations.once(request, () => {
      const { id } = this.requireAt(request);
      connections.close(id);
      table.delete(id);
      return { kind: "delete", serverId: id };
    }).operation;
  }

  requireAt({ serverId, expectedConfigRevision }: ServerAtRevision): McpServer {
    const server = this.parts.table.require(serverId);
    if (server.configRevision === expectedConfigRevision) return server;
    throw new McpFailure("MCP_SERVER_CONFIGURATION_CONFLICT", `its revision is ${server.configRevision}`);
  }

  #reconfigure(server: McpServer, changes: Partial<ServerConfiguration>) {
    const { name = server.name, enabled = server.enabled, transport = server.transport, authentication } = changes;
    const accessId = this.services.surroundings.newId();
    const hasMoved = !isEqual(transport, server.transport);
    const isRekeyed = authentication && !this.#hasAuthentication(server, authentication);
    const next: McpServer = {
      ...server,
      name,
      enabled,
      transport,
      configRevision: server.configRevision + 1,
      ...(isRekeyed && { authentication: sealAuthentication(authentication, this.services.secrets) }),
      // A token must not reach a server that it wasn't given for.
      ...((hasMoved || isRekeyed) && { grant: null, accessId, catalog: null, lastError: null }),
    };
    const plan = this.#save(next, authentication);
    if (hasMoved || isRekeyed || !enabled) this.parts.connections.close(server.id);
    return plan;
  }

  #save(server: McpServer, given = openAuthentication(server.authentication, this.services.secrets)) {
    const { table, connections, grants } = this.parts;
    const { id, name, enabled, transport, authentication } = server;
    if (given) requireUsable(transport, given);
    const rival = table.all().find((it) => it.id !== id && (it.name === name || isEqual(it.transport, transport)));
    if (rival) throw new McpFailure("MCP_SERVER_CONFIGURATION_CONFLICT", `${rival.id} has this name or transport`);
    // Whoever switches it on has seen its command.
    table.save({ ...server, allowedCommand: enabled ? allowedCommandOf(transport, this.services.secrets) : "" });
    const canConnect = enabled && (authentication.kind === "none" || grants.standingOf(id) === "authenticated");
    return { serverId: id, ...(canConnect && { work: () => connections.refresh(id) }) };
  }

  #withTransport(transport: McpTransport): McpServer | undefined {
    return this.parts.table.all().find((server) => isEqual(server.transport, transport));
  }

  #hasAuthentication(server: McpServer, given: McpAuthentication): boolean {
    const held = openAuthentication(server.authentication, this.services.secrets);
    return isEqual(held, { ...given, staticBindings: given.staticBindings ?? [] });
  }

  #freeKey(name: string): string {
    const words = name.toLowerCase().match(/[\w.]+/g) ?? ["server"];
    const stem = words.join("-").slice(0, 60);
    const taken = new Set(this.parts.table.all().map(({ key }) => key));
    let key = stem;
    for (let number = 2; taken.has(key); number++) key = `${stem}-${number}`;
    return key;
  }
}
