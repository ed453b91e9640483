import type { WaitingCard } from "@korvane/protocol";
import { buildTabInput, type PageRequest } from "../../../workbench/open/buildTabInput.ts";
import { openTabInput } from "../../../workbench/open/openTabInput.ts";
import type { ActionResultsTabPayload, PlanTabPayload } from "../../../workbench/registry/pagePayloads.ts";
import { approvalTexts } from "../cards/approvalTexts.ts";

/** Makes a plan's tab read the document again at every opening. */
let planReadRevision = 0;

export function openReplayTab(sessionId: string, sessionTitle?: string | null, toolCallId?: string): void {
  console.info("[ChatPanelHost] openToolPanel", { sessionId, toolCallId });
  // A new request id makes the page focus the call again, even the same one.
  const focus = toolCallId && { focusToolCallId: toolCallId, focusRequestId: crypto.randomUUID() };
  const params = { sessionId, sessionTitle: sessionTitle || "Agent Workspace", ...focus };
  if (!open({ kind: "tool-panel", params })) {
    console.warn("[ChatPanelHost] openToolPanel rejected: tab limit reached", { sessionId });
  }
}

export function openPlanTab(plan: Omit<PlanTabPayload, "documentReadRevision">): void {
  open({ kind: "plan", params: { ...plan, documentReadRevision: ++planReadRevision } });
}

export function openApprovalTab(sessionId: string, waitingId: string, card: WaitingCard): void {
  const { id: cardId, title, content } = card;
  if (!content?.length) return;
  open({ kind: "action-approval", params: { sessionId, waitingId, cardId, title, ...approvalTexts(card), content } });
}

export function openResultsTab(params: ActionResultsTabPayload): void {
  open({ kind: "action-results", params });
}

/** False when there are too many tabs, which the user has then been told. */
function open(request: PageRequest): boolean {
  return openTabInput({ ...buildTabInput(request), origin: { type: "ai", entry: "chat" } }, "chat").ok;
}
