import type { ModelOption } from "@korvane/protocol";
import type { ChatTransport } from "./ChatTransport.ts";
import { isRetryableAgentError } from "./isRetryableAgentError.ts";

export interface DefaultModel {
  modelRef: string | null;
  displayName: string | null;
  /** Only where the agent had no selection, and its catalog was asked. */
  catalog?: ModelOption[];
  /** No model was found, but a later attempt may find one. */
  retryable?: boolean;
}

/** The agent's selection for the session, or for new ones; else the first model of its catalog. Never fails. */
export async function resolveDefaultModel(
  transport: Pick<ChatTransport, "getModelSelection" | "listModels">,
  sessionId?: string | null,
): Promise<DefaultModel> {
  const none = { modelRef: null, displayName: null };
  const failures: unknown[] = [];
  const remember = (error: unknown) => void failures.push(error);
  if (!transport.getModelSelection) return none;

  const selection = await transport.getModelSelection(sessionId ?? undefined).catch(remember);
  if (selection?.selectedModelRef) {
    return { modelRef: selection.selectedModelRef, displayName: selection.selectedModelDisplayName || null };
  }
  if (!transport.listModels) return none;

  const catalog = (await transport.listModels().catch(remember)) ?? [];
  const [first] = catalog;
  return {
    modelRef: first?.modelRef ?? null,
    displayName: first?.displayName ?? null,
    catalog,
    retryable: !first && failures.some(isRetryableAgentError),
  };
}
