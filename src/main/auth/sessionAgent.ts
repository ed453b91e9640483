import type { SwitchContextInput, UnloadContextInput, UpdateTokenInput, UpdateTokenResult } from "@korvane/protocol";
import type { ErrorReportIdentityUpdate } from "#shared/auth/sessionRecords.ts";
import type { Logger } from "#shared/logging/Logger.ts";

/** What the session needs of the agent's host. */
export interface SessionAgent {
  switchContext(input: SwitchContextInput): Promise<unknown>;
  unloadContext(input: UnloadContextInput): Promise<unknown>;
  updateToken(update: UpdateTokenInput): Promise<UpdateTokenResult>;
  confirmCommittedContext(): void;
  syncErrorReportIdentity(update: ErrorReportIdentityUpdate): unknown;
}

const NOTHING_TO_DO = { status: "noop", operationId: "agent-not-ready" };

/** There is no host before the agent phase nor during a restart; a new one fetches context and token by itself. */
export function agentOperations(getAgent: () => SessionAgent | undefined, log: Logger) {
  return {
    async switchAgentContext(input: SwitchContextInput) {
      const context = { accountId: input.accountId, companyId: input.companyId };
      return getAgent()?.switchContext(input) ?? { ...NOTHING_TO_DO, context };
    },
    unloadAgentContext: async (input: UnloadContextInput) => getAgent()?.unloadContext(input) ?? NOTHING_TO_DO,
    confirmAgentContextReady: () => getAgent()?.confirmCommittedContext(),
    async pushUtilityToken(update: UpdateTokenInput) {
      try {
        const result = await getAgent()?.updateToken(update);
        if (result?.status === "failed") throw new Error(result.error.message);
      } catch (error) {
        log.error("[bootstrap:auth] syncUtilityToken:", error);
        throw error;
      }
    },
  };
}
