/*
 * Declares what each kind of tab is opened with and builds the keys that tell the action tabs
 * apart. The keys of `PagePayloads` are the list of kinds that the loaders, the page properties
 * and the page registry are typed over. Three of the payloads also exist as schemas under the name
 * of their type, so that a stored value can be checked at run time before a page gets it.
 */
import { maybeText, nonBlankText, nonEmptyText, openRecord, strictRecord, WaitingCard, z } from "@korvane/protocol";
import type { FilePreviewStat } from "#shared/files/filePreview.ts";
import type { ErpTarget } from "../../shell/state/ShellRoute.ts";

/** The kinds of tabs, and the parameters that each is opened with. They are stored with the tab. */
export interface PagePayloads {
  settings: { section?: string } | undefined;
  inbox: undefined;
  analysis: undefined;
  skills: undefined;
  appstore: AppStoreFilters | undefined;
  "appstore-detail": { appCode: string; appName?: string; categorySwatch?: number };
  plugins: undefined;
  "skill-detail": { skillName: string; skillSource?: string };
  "plugin-detail": { pluginId: string };
  browser: undefined;
  "workhub/product-management": undefined;
  "workhub/finance-management": undefined;
  "error/403": undefined;
  "error/404": undefined;
  "file-preview": { path: string; initialStat?: FilePreviewStat; isByLink?: boolean };
  "tool-panel": { sessionId: string; sessionTitle?: string; focusToolCallId?: string; focusRequestId?: string };
  "action-approval": ActionApprovalTabPayload;
  "action-results": ActionResultsTabPayload;
  plan: PlanTabPayload;
  schedule: undefined;
  "analysis-board": { nodeId: string; url: string; name?: string };
  erp: ErpTarget["params"];
}

/**
 * A kind added to `PagePayloads` needs an entry in `workspacePageProps` and in
 * `workspacePageRegistry` before either compiles.
 */
export type WorkspacePageKind = keyof PagePayloads;

export const AppStoreFilters = openRecord({
  view: z.enum(["all", "mine"]),
  search: z.string(),
  categories: z.array(z.string()),
  connectionStatuses: z.array(z.string()),
});
export type AppStoreFilters = z.infer<typeof AppStoreFilters>;

export const ActionResultsTabPayload = strictRecord({
  sessionId: nonBlankText,
  turnId: nonBlankText,
  executionId: nonBlankText.optional(),
});
export type ActionResultsTabPayload = z.infer<typeof ActionResultsTabPayload>;

export const ActionApprovalTabPayload = strictRecord({
  sessionId: nonBlankText,
  waitingId: nonBlankText,
  cardId: nonBlankText,
  title: nonEmptyText,
  question: nonEmptyText,
  caption: maybeText,
  description: maybeText,
  content: WaitingCard.shape.content,
});
export type ActionApprovalTabPayload = z.infer<typeof ActionApprovalTabPayload>;

/**
 * The session alone names the tab, so two plans of one session share a key. The two flags count
 * only when they are exactly true; `workspacePageProps` turns a missing one into false.
 */
export interface PlanTabPayload {
  sessionId: string;
  sourceMessageId: string;
  title: string;
  markdown: string;
  editable?: boolean;
  readSessionPlanDocument?: boolean;
  documentReadRevision?: number;
}

/**
 * A whole turn and a single execution in it get different keys: session s1 and turn t2 give
 * "action-results:s1:t2", and execution e3 makes it "action-results:s1:t2:e3".
 */
export function actionResultsPageKey({ sessionId, turnId, executionId }: ActionResultsTabPayload): string {
  return joinEncoded("action-results", sessionId, turnId, ...(executionId ? [executionId] : []));
}

/**
 * Takes a partial payload, because the registry may ask for a key without one. Missing ids become
 * empty parts, so `{}` gives "action-approval:::".
 */
export function actionApprovalPageKey(payload: Partial<ActionApprovalTabPayload>): string {
  const { sessionId = "", waitingId = "", cardId = "" } = payload;
  return joinEncoded("action-approval", sessionId, waitingId, cardId);
}

/**
 * Encoding turns a colon inside a part into %3A, so the separators stay unambiguous: "a:b" and "c"
 * give "a%3Ab:c", while "a" and "b:c" give "a:b%3Ac".
 */
function joinEncoded(...parts: string[]): string {
  return parts.map(encodeURIComponent).join(":");
}
