import { EventEmitter, once } from "node:events";
import { setTimeout } from "node:timers/promises";
import {
  MCP_OAUTH_LOOPBACK_REDIRECT_URL,
  type McpAuthentication,
  type McpDeviceCodeAttempt,
  type McpOAuthAttempt,
} from "@korvane/protocol";
import type { ContextServices } from "../../../ground/context/ContextServices.ts";
import { McpFailure, type McpProblem } from "../McpFailure.ts";
import type { KeyedRequest } from "../McpOperations.ts";
import type { McpParts } from "../McpServers.ts";
import type { McpServer } from "../McpServerTable.ts";
import { requireAuthentication } from "../sealedAuthentication.ts";
import type { Attempt, DeviceFlow, Tokens } from "./Grants.ts";
import { DEVICE_GRANT, requestTokens } from "./oauthRequests.ts";

const ATTEMPT_LIFE_MS = 10 * 60_000;
/** The user says that it is done; the browser's word may still be on its way. */
const CALLBACK_PATIENCE_MS = 10_000;
const DEVICE_TRIES = 3;

const ENDINGS = new Map<string, Attempt["status"]>([
  ["access_denied", "denied"],
  ["expired_token", "expired"],
]);

/** What a hosted server offers whose users are given only its address. */
const USUAL_OAUTH: McpAuthentication = {
  kind: "oauth",
  mode: "authorization_code_pkce",
  clientProvisioning: "dcr",
};

type ServerRequest = KeyedRequest & { serverId: string };

/** Gets the user's authorization of a server: in the browser with state and PKCE, or by a device code. */
export class Authorizations {
  /** By attempt. Its code or device code works once, so nobody else may use it meanwhile. */
  readonly #redeeming = new Map<string, Promise<void>>();
  readonly #callbacks = new EventEmitter();

  constructor(
    private readonly services: ContextServices,
    private readonly parts: McpParts,
  ) {}

  /** An attempt that is still open is shown again, since its first page may be open too. */
  begin(request: ServerRequest) {
    const { serverId } = request;
    return this.parts.operations.once(request, () => {
      const server = this.parts.table.require(serverId);
      if (!server.enabled) throw new McpFailure("MCP_SERVER_DISABLED");
      if (authenticationFor(server).kind !== "oauth")
        throw new McpFailure("MCP_CONFIGURATION_INVALID", "it has no OAuth");
      return { kind: "begin_oauth", serverId, work: () => this.#begin(serverId) };
    }).operation;
  }

  complete(request: ServerRequest, attemptId: string) {
    const { serverId } = request;
    return this.parts.operations.once(request, () => {
      this.parts.table.require(serverId);
      if (!this.#find(serverId, attemptId)) throw new McpFailure("MCP_OPERATION_NOT_FOUND");
      return { kind: "complete_oauth", serverId, work: () => this.#complete(serverId, attemptId) };
    }).operation;
  }

  /** The latest attempt, without its secrets. */
  attemptOf(serverId: string): McpOAuthAttempt | McpDeviceCodeAttempt | undefined {
    const { attempt } = this.parts.grants.of(serverId);
    if (!attempt) return undefined;
    const { id: attemptId, status, problem, flow } = attempt;
    return { attemptId, status, ...(problem && { code: problem.code }), ...("forUser" in flow && flow.forUser) };
  }

  /** False for a callback whose state isn't ours. One that comes twice or too late changes nothing. */
  claim({ searchParams }: URL): boolean {
    for (const { id: serverId } of this.parts.table.all()) {
      const { attempt } = this.parts.grants.of(serverId);
      if (attempt?.flow.mode !== "authorization_code_pkce" || attempt.flow.state !== searchParams.get("state"))
        continue;
      if (attempt.status === "pending" && !this.#redeeming.has(attempt.id)) {
        void this.#takeCallback(serverId, attempt, searchParams, attempt.flow.verifier);
      }
      return true;
    }
    return false;
  }

  async #begin(serverId: string): Promise<void> {
    const { main } = this.services;
    const { grants } = this.parts;
    if (grants.standingOf(serverId) !== "pending") await this.#newAttempt(serverId);
    const flow = grants.of(serverId).attempt?.flow;
    if (flow?.mode === "authorization_code_pkce") main.authorizations.open(flow.url);
  }

  async #newAttempt(serverId: string): Promise<void> {
    const { secrets, life, surroundings } = this.services;
    const { table, grants } = this.parts;
    const server = table.require(serverId);
    const { transport, configRevision } = server;
    const authentication = requireAuthentication(authenticationFor(server), secrets);
    if (transport.kind === "stdio" || authentication.kind !== "oauth")
      throw new McpFailure("MCP_CONFIGURATION_INVALID");
    const isCurrent = () => !life.aborted && table.find(serverId)?.configRevision === configRevision;
    const { prepareAttempt } = await import("./prepareAttempt.ts");
    const { demandedScopes = [] } = grants.of(serverId);
    const prepared = await prepareAttempt(transport.url, authentication, demandedScopes, life).catch((error) => {
      if (error instanceof McpFailure && isCurrent()) table.update(serverId, { lastError: error.code });
      throw error;
    });
    if (!isCurrent()) throw new McpFailure("MCP_OPERATION_SUPERSEDED");
    if (server.authentication.kind === "none") {
      table.update(serverId, { authentication, configRevision: configRevision + 1 });
    }
    const expiresAt = surroundings.now() + ATTEMPT_LIFE_MS;
    grants.change(serverId, {
      attempt: { id: `oauth_${surroundings.newId()}`, status: "pending", expiresAt, ...prepared },
    });
  }

  async #takeCallback(serverId: string, attempt: Attempt, callback: URLSearchParams, code_verifier: string) {
    const { life, surroundings } = this.services;
    const code = callback.get("code");
    try {
      if (!code || callback.has("error")) return this.#refuse(serverId, attempt, callback.get("error") ?? "");
      const grant = {
        grant_type: "authorization_code",
        code,
        code_verifier,
        redirect_uri: MCP_OAUTH_LOOPBACK_REDIRECT_URL,
      };
      await this.#redeem(serverId, attempt, grant);
      // The user may never say that it is done, and the tools should be there all the same.
      if (this.#find(serverId, attempt.id)?.status === "authorized") await this.parts.connections.refresh(serverId);
    } catch (error) {
      // A server's failure is kept with the server or its attempt.
      if (!life.aborted && !(error instanceof McpFailure)) surroundings.reportDefect(error);
    } finally {
      this.#callbacks.emit(attempt.id);
    }
  }

  async #complete(serverId: string, attemptId: string): Promise<void> {
    const begun = this.#find(serverId, attemptId);
    if (begun?.status === "pending") {
      if (begun.flow.mode === "device_code") await this.#askForDevice(serverId, begun, begun.flow);
      else await this.#awaitCallback(attemptId);
    }
    this.services.life.throwIfAborted();
    const attempt = this.#find(serverId, attemptId);
    if (!attempt) throw new McpFailure("MCP_OPERATION_SUPERSEDED");
    if (attempt.status === "authorized") return this.parts.connections.refresh(serverId);
    const { code = "MCP_OAUTH_REQUIRED", detail = `the attempt is ${attempt.status}` } = attempt.problem ?? {};
    throw new McpFailure(code, detail);
  }

  async #awaitCallback(attemptId: string): Promise<void> {
    // Rejects when the time is over; the attempt then simply stays open.
    await once(this.#callbacks, attemptId, { signal: AbortSignal.timeout(CALLBACK_PATIENCE_MS) }).catch(() => {});
    await this.#redeeming.get(attemptId);
  }

  async #askForDevice(serverId: string, attempt: Attempt, { deviceCode, intervalMs }: DeviceFlow): Promise<void> {
    const isOpen = () => this.#find(serverId, attempt.id)?.status === "pending";
    for (let tries = 0; tries < DEVICE_TRIES && isOpen(); tries++) {
      if (tries > 0) await setTimeout(intervalMs, undefined, { signal: this.services.life });
      await this.#redeem(serverId, attempt, { grant_type: DEVICE_GRANT, device_code: deviceCode });
    }
  }

  #redeem(serverId: string, attempt: Attempt, grant: Record<string, string>): Promise<void> {
    const redeeming =
      this.#redeeming.get(attempt.id) ??
      this.#exchange(serverId, attempt, grant).finally(() => this.#redeeming.delete(attempt.id));
    this.#redeeming.set(attempt.id, redeeming);
    return redeeming;
  }

  async #exchange(serverId: string, attempt: Attempt, grant: Record<string, string>): Promise<void> {
    const { client } = attempt;
    try {
      const answer = await requestTokens(client, grant, this.services.life);
      if (answer.ok)
        this.#end(serverId, attempt, { status: "authorized" }, this.parts.grants.tokensFrom(client, answer.value));
      else if (!["authorization_pending", "slow_down"].includes(answer.error))
        this.#refuse(serverId, attempt, answer.error);
    } catch (error) {
      if (!(error instanceof McpFailure)) throw error;
      this.#end(serverId, attempt, { status: "failed", problem: { code: error.code, detail: error.detail } });
    }
  }

  #refuse(serverId: string, attempt: Attempt, error: string): void {
    const code = error === "invalid_client" ? "MCP_OAUTH_CLIENT_CONFIGURATION_REQUIRED" : "MCP_OAUTH_REQUIRED";
    const problem: McpProblem = { code, detail: `the authorization server said ${/^\w{0,40}/.exec(error)}` };
    this.#end(serverId, attempt, { status: ENDINGS.get(error) ?? "failed", problem });
  }

  /** Nothing is kept for a server that was deleted or set up anew meanwhile. */
  #end(serverId: string, attempt: Attempt, ending: Pick<Attempt, "status" | "problem">, tokens?: Tokens): void {
    if (this.services.life.aborted || !this.#find(serverId, attempt.id)) return;
    if (tokens) this.parts.table.update(serverId, { accessId: attempt.id });
    this.parts.grants.change(serverId, { attempt: { ...attempt, ...ending }, ...(tokens && { tokens }) });
    // An open connection may be another person's.
    if (tokens) this.parts.connections.close(serverId);
    this.services.log.info("mcp authorization ended", { serverId, status: ending.status });
  }

  #find(serverId: string, attemptId: string): Attempt | undefined {
    const { attempt } = this.parts.grants.of(serverId);
    return attempt?.id === attemptId ? attempt : undefined;
  }
}

/** Whoever sets up only an address needn't know that it wants a sign-in: the server says so. */
function authenticationFor({ authentication, lastError }: McpServer): McpAuthentication {
  return authentication.kind === "none" && lastError === "MCP_OAUTH_REQUIRED" ? USUAL_OAUTH : authentication;
}
