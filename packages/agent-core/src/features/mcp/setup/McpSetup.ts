import {
  checked,
  McpServerSetupDraft,
  McpServerSetupRequest,
  type McpServerSetupResult,
  type McpServerSetupToolInput,
  type McpSetupTransport,
  type McpTransport,
} from "@korvane/protocol";
import { omit, pick } from "es-toolkit";
import type { ContextServices } from "../../../ground/context/ContextServices.ts";
import { isAllowedHere } from "../allowedCommand.ts";
import { McpFailure, type McpProblem } from "../McpFailure.ts";
import type { OperationPlan, StoredOperation } from "../McpOperations.ts";
import type { McpParts, McpServers } from "../McpServers.ts";
import type { McpServer } from "../McpServerTable.ts";
import type { Authorizations } from "../oauth/Authorizations.ts";
import { type ImportedServer, importedServers } from "./importedServers.ts";
import { likelyTransportOf } from "./likelyTransportOf.ts";
import { preflightReportOf } from "./preflightReportOf.ts";
import { needsApproval, type Reach, reachOfChange } from "./setupApproval.ts";

/** What takes longer is answered as "accepted", and the model asks for its status. */
const PATIENCE_MS = 30_000;

type Input = McpServerSetupToolInput;

export interface SetupOutcome {
  result: McpServerSetupResult;
  /** Why the operation has failed. */
  problem?: McpProblem;
}

export interface SetupStep {
  /** The servers as they would be, where that starts a command or sends the user's credentials somewhere new. */
  toApprove?: Reach[];
  carryOut(signal: AbortSignal): Promise<SetupOutcome>;
}

/** Turns each request of the model into a change of the servers, and its operation into an answer. */
export class McpSetup {
  constructor(
    private readonly services: ContextServices,
    private readonly parts: McpParts & { servers: McpServers; authorizations: Authorizations },
  ) {}

  find(serverId = ""): McpServer | undefined {
    return this.parts.table.find(serverId);
  }

  /** Nothing happens yet. */
  plan(input: Input): SetupStep {
    const { action, serverId, operationId } = input;
    if (action === "preflight") return { carryOut: (signal) => this.#preflight(input.url ?? "", signal) };
    if (action === "status" && operationId) return { carryOut: (signal) => this.#outcomeOf({ operationId }, signal) };
    if (action === "list" || action === "status") return { carryOut: async () => ({ result: this.#look(input) }) };
    const earlier = this.parts.operations.retryOf(input);
    if (earlier) return { carryOut: (signal) => this.#outcomeOf(earlier.operation, signal) };
    if (action === "create" || (action === "configure" && !serverId)) return this.#create(input);
    const request = checked(McpServerSetupRequest, input);
    return action === "import" ? this.#import(request) : this.#change({ ...request, serverId: serverId ?? "" });
  }

  async #preflight(url: string, signal: AbortSignal): Promise<SetupOutcome> {
    return { result: { status: "preflight", preflight: preflightReportOf(url, await inspect(url, signal)) } };
  }

  #look({ action, serverId, page, pageSize }: Input): McpServerSetupResult {
    const { servers } = this.parts;
    if (action === "status" && serverId) return { status: "completed", server: servers.status(serverId) };
    return { status: "list", ...servers.list({ page, pageSize }) };
  }

  #create(input: Input): SetupStep {
    const { servers } = this.parts;
    const given = pick(input, ["name", "transport", "authentication"]);
    const wanted = { ...(input.setupId && this.#draft(input.setupId)), ...given };
    const { name, transport, authentication } = wanted;
    if (!transport || !authentication || (transport.kind === "stdio" && !name)) {
      return { carryOut: async () => ({ result: this.#resultOf(this.#keepDraft(input, wanted)) }) };
    }
    const mayReplace = input.confirmAuthenticationReplacement ?? false;
    const isInstalled = transport.kind !== "auto" && servers.installedAs({ transport, authentication }, mayReplace);
    return {
      toApprove: isInstalled ? [] : [{ name, transport, authentication }].filter(needsApproval),
      carryOut: async (signal) => {
        const configuration = { name, authentication, transport: await resolved(transport, signal) };
        const result = servers.create(input, configuration, mayReplace);
        return result.status === "accepted" ? this.#outcomeOf(result.operation, signal) : { result };
      },
    };
  }

  /** A draft never changes, so the command that the user approves is the one that runs. More input makes a new one. */
  #keepDraft(input: Input, wanted: Partial<Input>): StoredOperation {
    const hasClientSecret = wanted.authentication && "clientSecret" in wanted.authentication;
    const kept = hasClientSecret ? omit(wanted, ["authentication"]) : wanted;
    const draft = checked(McpServerSetupDraft, { ...kept, action: "create", idempotencyKey: input.idempotencyKey });
    const sealed = this.services.secrets.seal(JSON.stringify(draft));
    return this.parts.operations.once(input, () => ({ kind: "create", draft: sealed }));
  }

  #draft(setupId: string): McpServerSetupDraft {
    const draft = this.services.secrets.open(this.parts.operations.require(setupId).draft ?? "");
    if (!draft) throw new McpFailure("MCP_OPERATION_NOT_FOUND");
    return JSON.parse(draft);
  }

  #change(request: McpServerSetupRequest & { serverId: string }): SetupStep {
    const { servers, authorizations } = this.parts;
    const { secrets } = this.services;
    const { action, expectedConfigRevision = 0, oauthAttemptId = "" } = request;
    const target = { ...request, expectedConfigRevision };
    if (action === "delete") return this.#operating(() => servers.delete(target));
    if (action === "refresh") {
      const server = this.find(request.serverId);
      const toApprove = server && !isAllowedHere(server, secrets) ? [server] : [];
      return { ...this.#operating(() => servers.refresh(request)), toApprove };
    }
    if (action === "begin_oauth") return this.#operating(() => authorizations.begin(request));
    if (action === "complete_oauth") return this.#operating(() => authorizations.complete(request, oauthAttemptId));

    const server = servers.requireAt(target);
    const { name, transport: given, authentication, enabled, confirmAuthenticationReplacement: mayReplace } = request;
    const transport = given?.kind === "auto" ? undefined : given;
    const changes =
      action === "set_enabled" ? { enabled: enabled ?? false } : { name, transport, authentication, enabled };
    if (changes.authentication && !mayReplace && servers.wouldLoseCredentials(server.id, changes.authentication)) {
      const asked = {
        serverId: server.id,
        server: servers.status(server.id),
        reason: "authentication_replacement",
      } as const;
      return { carryOut: async () => ({ result: { status: "confirmation_required", ...asked } }) };
    }
    const kind = action === "set_enabled" ? action : "configure";
    return {
      ...this.#operating(() => servers.change(target, kind, changes)),
      toApprove: reachOfChange(server, changes, isAllowedHere(server, secrets)),
    };
  }

  #import(request: McpServerSetupRequest): SetupStep {
    const found = importedServers(request.format ?? "mcpServers", request.config ?? {});
    const mayReplace = request.confirmAuthenticationReplacement ?? false;
    const installAll = (): OperationPlan => {
      const outcomes = found.map((server) => this.#importOne(server, mayReplace));
      const work = async () => {
        const ended = await Promise.allSettled(outcomes.map(({ work }) => work?.()));
        const failures = ended.flatMap((it, place) =>
          it.status === "rejected" ? { server: found[place]?.sourceName, error: it.reason } : [],
        );
        const [first] = failures;
        if (!first) return;
        if (!(first.error instanceof McpFailure)) throw first.error;
        // Mostly a key is missing, which each server's own status doesn't say.
        const reasons = failures.map(({ server, error }) => `${server}: ${error.detail ?? error.message}`);
        throw new McpFailure(first.error.code, reasons.join("\n"));
      };
      return { kind: "import", importedItems: outcomes.map(({ item }) => item), work };
    };
    return {
      ...this.#operating(() => this.parts.operations.once(request, installAll).operation),
      toApprove: found.flatMap(({ configuration }) => configuration ?? []).filter(needsApproval),
    };
  }

  #importOne({ sourceName, configuration }: ImportedServer, mayReplace: boolean) {
    const { servers } = this.parts;
    const source = sourceName ? { sourceName } : {};
    try {
      const missing = "it lacks a command or an address, or a value for a placeholder";
      if (!configuration) throw new McpFailure("MCP_CONFIGURATION_INVALID", missing);
      const installed = servers.installedAs(configuration, mayReplace);
      if (installed?.status === "confirmation_required") {
        // Pasted again, an entry without credentials leaves the sign-in or key that was given since.
        const replacesNothing = configuration.authentication.staticBindings?.length === 0;
        const status = replacesNothing ? ("already_installed" as const) : installed.status;
        return { item: { ...source, status, serverId: installed.serverId } };
      }
      // One that is there already may not have worked at the time. What it lacked may be there now.
      const { serverId, work } = servers.install(configuration);
      return { item: { ...source, status: installed?.status ?? ("accepted" as const), serverId }, work };
    } catch (error) {
      if (!(error instanceof McpFailure)) throw error;
      return { item: { ...source, status: "failed" as const, code: error.code }, work: () => Promise.reject(error) };
    }
  }

  #operating(begin: () => { operationId: string }): SetupStep {
    return { carryOut: async (signal) => this.#outcomeOf(begin(), signal) };
  }

  async #outcomeOf({ operationId }: { operationId: string }, signal: AbortSignal): Promise<SetupOutcome> {
    const stored = await this.parts.operations.afterWaiting(operationId, PATIENCE_MS, signal);
    return { result: this.#resultOf(stored), problem: stored.problem };
  }

  #resultOf({ operation, draft, importedItems }: StoredOperation): McpServerSetupResult {
    const { table, servers, authorizations } = this.parts;
    const { operationId, serverId = "", kind, status } = operation;
    if (draft) return { status: "needs_input", setupId: operationId, operation, nextAction: "configure" };
    if (importedItems) return { status: "imported", operation, items: importedItems };
    const isAuthorizing = kind === "begin_oauth" || (kind === "complete_oauth" && status !== "succeeded");
    const oauthAttempt = isAuthorizing && authorizations.attemptOf(serverId);
    if (oauthAttempt) return { status: "accepted", serverId, operation, oauthAttempt };
    if (status === "running" || !table.find(serverId)) return { status: "accepted", serverId, operation };
    return { status: "completed", server: servers.status(serverId), operation };
  }
}

async function inspect(url: string, signal: AbortSignal) {
  const { inspectEndpoint } = await import("../connection/inspectEndpoint.ts");
  return inspectEndpoint(url, signal);
}

async function resolved(transport: McpSetupTransport, signal: AbortSignal): Promise<McpTransport> {
  if (transport.kind !== "auto") return transport;
  const { url } = transport;
  const { transport: found, diagnostics } = await inspect(url, signal);
  if (found.status === "unavailable") throw new McpFailure("MCP_TRANSPORT_PROBE_FAILED", diagnostics[0]?.code);
  return { kind: found.kind ?? likelyTransportOf(url), url };
}
