import { createHash } from "node:crypto";
import { isPlainObject, type McpOperation, type McpServerSetupResult } from "@korvane/protocol";
import type { ContextServices } from "../../ground/context/ContextServices.ts";
import { isPassing, McpFailure, type McpProblem } from "./McpFailure.ts";
import { waitAtMost } from "./waitAtMost.ts";

const KEPT_OPERATIONS = 1_000;

/** The whole of what was asked: the same key with the same rest is a retry. */
export interface KeyedRequest {
  idempotencyKey: string;
}

export interface StoredOperation {
  operation: McpOperation;
  problem?: McpProblem;
  /** Of a request that lacked input, sealed. */
  draft?: string;
  importedItems?: Extract<McpServerSetupResult, { status: "imported" }>["items"];
}

export type OperationPlan = Pick<McpOperation, "kind" | "serverId"> &
  Pick<StoredOperation, "draft" | "importedItems"> & {
    /** The part that takes time. Without it the operation has succeeded already. */
    work?: () => Promise<unknown>;
  };

/** Every change of a server, with how it went. A retry gets its operation back, also after a restart. */
export class McpOperations {
  readonly #running = new Map<string, { operation: McpOperation; ended: Promise<void> }>();

  constructor(private readonly services: ContextServices) {}

  retryOf(request: KeyedRequest): StoredOperation | undefined {
    const { store, secrets } = this.services;
    const row = store.sql.first<{ id: string; fingerprint: string }>(
      "SELECT id, fingerprint FROM mcp_operation WHERE idempotency_key = ?",
      request.idempotencyKey,
    );
    if (!row) return undefined;
    if (secrets.open(row.fingerprint) === fingerprintOf(request)) return this.require(row.id);
    throw new McpFailure("MCP_OPERATION_IDEMPOTENCY_CONFLICT");
  }

  /** `change` makes the stored part of the change, unless the request is a retry, and says what is left to do. */
  once(request: KeyedRequest, change: () => OperationPlan): StoredOperation {
    const { store, surroundings } = this.services;
    const earlier = this.retryOf(request);
    if (earlier) return earlier;
    const { stored, work } = store.sql.atomically(() => {
      const { kind, serverId, work, ...kept } = change();
      const operationId = `mcpop_${surroundings.newId()}`;
      const status = work ? "running" : "succeeded";
      const stored: StoredOperation = {
        operation: { operationId, ...(serverId && { serverId }), kind, status },
        ...kept,
      };
      this.#insert(request, stored);
      return { stored, work };
    });
    const { operation } = stored;
    if (work) this.#running.set(operation.operationId, { operation, ended: this.#carryOut(stored, work) });
    return stored;
  }

  require(operationId: string): StoredOperation {
    const { sql } = this.services.store;
    const row = sql.first<{ record: string }>("SELECT record FROM mcp_operation WHERE id = ?", operationId);
    if (!row) throw new McpFailure("MCP_OPERATION_NOT_FOUND");
    const stored: StoredOperation = JSON.parse(row.record);
    const wasCutOff = stored.operation.status === "running" && !this.#running.has(operationId);
    return wasCutOff ? failed(stored, { code: "MCP_CONNECTION_UNAVAILABLE", detail: "the agent was stopped" }) : stored;
  }

  activeOf(serverId: string): McpOperation | null {
    return [...this.#running.values()].findLast(({ operation }) => operation.serverId === serverId)?.operation ?? null;
  }

  /** The operation once it has ended, or as it stands when the time is over. */
  async afterWaiting(operationId: string, limitMs: number, signal: AbortSignal): Promise<StoredOperation> {
    await waitAtMost(this.#running.get(operationId)?.ended, limitMs, signal);
    return this.require(operationId);
  }

  #insert(request: KeyedRequest, stored: StoredOperation): void {
    const { store, secrets } = this.services;
    store.sql.run(
      "INSERT INTO mcp_operation (id, idempotency_key, fingerprint, record) VALUES (?, ?, ?, ?)",
      stored.operation.operationId,
      request.idempotencyKey,
      // A plain digest would let a weak secret in the request be guessed.
      secrets.seal(fingerprintOf(request)),
      JSON.stringify(stored),
    );
    store.sql.run("DELETE FROM mcp_operation WHERE rowid <= last_insert_rowid() - ?", KEPT_OPERATIONS);
  }

  async #carryOut(stored: StoredOperation, work: () => Promise<unknown>): Promise<void> {
    const { store, life, log, surroundings } = this.services;
    const { operationId, serverId, kind } = stored.operation;
    try {
      const ended = await work().then(
        (): StoredOperation => ({ ...stored, operation: { ...stored.operation, status: "succeeded" } }),
        (error) => (error instanceof McpFailure ? failed(stored, error) : Promise.reject(error)),
      );
      if (life.aborted) return;
      store.sql.run("UPDATE mcp_operation SET record = ? WHERE id = ?", JSON.stringify(ended), operationId);
      log.info("mcp operation ended", { serverId, kind, status: ended.operation.status, code: ended.operation.code });
    } catch (error) {
      if (!life.aborted) surroundings.reportDefect(error);
    } finally {
      this.#running.delete(operationId);
    }
  }
}

function failed(stored: StoredOperation, { code, detail }: McpProblem): StoredOperation {
  const status = code === "MCP_OPERATION_SUPERSEDED" ? "superseded" : "failed";
  const operation = { ...stored.operation, status, code, retryable: isPassing(code) } as const;
  return { ...stored, operation, problem: { code, detail } };
}

function fingerprintOf(request: KeyedRequest): string {
  const inKeyOrder = (_key: string, value: unknown) =>
    isPlainObject(value) ? Object.entries(value).sort(([one], [other]) => (one < other ? -1 : 1)) : value;
  return createHash("sha256").update(JSON.stringify(request, inKeyOrder)).digest("hex");
}
