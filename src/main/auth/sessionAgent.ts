import type { SwitchContextInput, UnloadContextInput, UpdateTokenInput, UpdateTokenResult } from "@korvane/protocol";
import { AgentNotRunningError, AgentRefusedError } from "#shared/agent/agentErrors.ts";
import type { ErrorReportIdentityUpdate } from "#shared/auth/sessionRecords.ts";
import type { Logger } from "#shared/logging/Logger.ts";

/** What the session needs of the agent's host. */
export interface SessionAgent {
  supervisor: { getState(): string };
  switchContext(input: SwitchContextInput): Promise<unknown>;
  unloadContext(input: UnloadContextInput): Promise<unknown>;
  updateToken(update: UpdateTokenInput): Promise<UpdateTokenResult>;
  confirmCommittedContext(): void;
  syncErrorReportIdentity(update: ErrorReportIdentityUpdate): unknown;
}

const NOTHING_TO_DO = { status: "noop", operationId: "agent-not-ready" };

/** There is no host before the agent phase nor while one is replaced; a new one tells of its agent's start. */
export function agentOperations(getAgent: () => SessionAgent | undefined, log: Logger) {
  async function ask<Answer>(question: (agent: SessionAgent) => Promise<Answer>): Promise<Answer | undefined> {
    const agent = getAgent();
    if (!agent) return undefined;
    const isRunning = () => agent.supervisor.getState() === "running";
    // The question would be dropped, and the user would wait out its time limit with frozen drafts.
    if (!isRunning()) throw new AgentNotRunningError();
    return question(agent).catch((cause) => {
      throw isRunning() ? cause : new AgentNotRunningError(undefined, { cause });
    });
  }

  return {
    async switchAgentContext(input: SwitchContextInput) {
      const context = { accountId: input.accountId, companyId: input.companyId };
      return (await ask((agent) => agent.switchContext(input))) ?? { ...NOTHING_TO_DO, context };
    },
    async unloadAgentContext(input: UnloadContextInput) {
      return (await ask((agent) => agent.unloadContext(input))) ?? NOTHING_TO_DO;
    },
    confirmAgentContextReady: () => getAgent()?.confirmCommittedContext(),
    async pushUtilityToken(update: UpdateTokenInput) {
      try {
        const result = await ask((agent) => agent.updateToken(update));
        if (result?.status === "failed") throw new AgentRefusedError(result);
      } catch (error) {
        log.error("[bootstrap:auth] syncUtilityToken:", error);
        throw error;
      }
    },
  };
}
