/*
 * Shows one plan in its tab, as an editor while it may be edited and as rendered Markdown
 * otherwise. A single draft store, created at the first render, holds the text, the editability
 * and how far the document has been read. Effects feed that store from the plan's review and its
 * document, and `body` picks the view from it. Typing changes only the store; losing focus saves,
 * and unmounting saves what is still unsaved.
 */
import { ListChecksIcon } from "@phosphor-icons/react/ListChecks";
import { isEqual } from "es-toolkit";
import { useEffect, useMemo, useState } from "react";
import { useStore } from "zustand";
import en from "#resources/i18n/more/en/planTab.json";
import zhCN from "#resources/i18n/more/zh-CN/planTab.json";
import { planDocumentClient } from "../../chat/planDocumentClient.ts";
import { useChatTransport } from "../../chat/runtime/ChatProvider.tsx";
import { useTexts, useTranslation } from "../../i18n/useTranslation.ts";
import { ChatMarkdown } from "../../markdown/ChatMarkdown.tsx";
import { getSessionScope } from "../../shell/state/sessionScope.ts";
import { FailedState } from "../../shell/states/FailedState.tsx";
import { LoadingState } from "../../shell/states/LoadingState.tsx";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { Badge } from "../../ui-kit/display/Badge.tsx";
import { StatusIcon } from "../../ui-kit/feedback/StatusIcon.tsx";
import { StatusPanel } from "../../ui-kit/feedback/StatusPanel.tsx";
import type { WorkspacePageProps } from "../../workbench/registry/workspacePageProps.ts";
import { createPlanDraft } from "./createPlanDraft.ts";
import { PlanMarkdownEditor } from "./PlanMarkdownEditor.tsx";
import { findNewerPlan, watchPlanEditability } from "./watchPlanEditability.ts";

const planTabTexts = { en, "zh-CN": zhCN };

/** A plan that the agent proposed: an editor while it awaits its decision, and otherwise to be read. */
export function PlanTabHost(payload: WorkspacePageProps<"plan">) {
  const { title, markdown, readSessionPlanDocument } = payload;
  const { t } = useTranslation("chat");
  const planText = useTexts(planTabTexts);
  const draft = usePlanDraft(payload);
  const { text, isEditable, hasNewer, document, hasSaveFailed } = useStore(draft.store);

  function saveOnBlur(edited: string) {
    console.info("[PlanTabHost] plan editor blurred", { sessionId: payload.sessionId, characterCount: edited.length });
    // The store must have the text first, because `save` takes it from there. A failed save
    // doesn't reject: it shows through `hasSaveFailed`.
    draft.edit(edited);
    return draft.save();
  }

  function body() {
    // Without `readSessionPlanDocument` nothing calls `draft.read`, so `document` may stay
    // "unread" for good. Checking that state alone would leave such a tab loading forever.
    if (readSessionPlanDocument && document === "unread") return <LoadingState className="flex-1" />;
    // A retry sets the state back to "unread", so the loading view returns until the answer comes.
    if (readSessionPlanDocument && document === "unreadable")
      return <FailedState className="flex-1" title={planText("loadFailed")} onRetry={draft.read} />;
    // A replaced plan gets back the text it was opened with. Only when that was empty is there
    // nothing to show but this notice; otherwise the text is rendered below, read-only.
    if (document === "replaced" && !text)
      return <StatusPanel className="flex-1" icon={<ListChecksIcon />} title={planText("replaced")} />;
    // With the document in use, the draft's text is the one that was read. Without it the
    // payload's own Markdown is shown, which follows new props, while the draft took it only once.
    if (!isEditable) {
      return (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, and keys must be able to scroll it
        <article aria-label={title} tabIndex={0} className="focus-ring flex-1 overflow-y-auto -outline-offset-2">
          <div className="mx-auto max-w-190 p-6">
            <ChatMarkdown keepsLines>{readSessionPlanDocument ? text : markdown}</ChatMarkdown>
          </div>
        </article>
      );
    }
    return (
      <>
        <PlanMarkdownEditor label={t("planCard.markdown")} value={text} onChange={draft.edit} onBlur={saveOnBlur} />
        {hasSaveFailed && (
          <div role="alert" className="page-x flex items-center gap-2 bg-destructive-tint py-2 text-sm">
            <StatusIcon status="error" size={16} />
            <span className="flex-1 text-destructive">{t("planCard.saveFailed")}</span>
            <Button size="sm" variant="outline" onClick={draft.save}>
              {t("planCard.retry")}
            </Button>
          </div>
        )}
      </>
    );
  }

  return (
    <div className="flex h-full flex-col">
      <header className="page-x flex h-12 shrink-0 items-center gap-2 border-border border-b">
        <ListChecksIcon aria-hidden size={18} className="shrink-0 text-primary" />
        <h1 className="flex-1 truncate font-semibold text-sm">{title}</h1>
        <Badge role="status" variant={isEditable ? "success" : "neutral"}>
          {hasNewer ? planText("replacedBadge") : t(isEditable ? "planCard.editable" : "planCard.readonly")}
        </Badge>
      </header>
      {body()}
    </div>
  );
}

/** The workbench mounts the page anew for another plan, so one draft serves it for life. */
function usePlanDraft(payload: WorkspacePageProps<"plan">) {
  const { sessionId, sourceMessageId, markdown, editable, readSessionPlanDocument, documentReadRevision } = payload;
  const transport = useChatTransport();
  // Both effects that watch the review depend on this object's identity. A new one at each render
  // would stop the watching and start it again each time.
  const plan = useMemo(() => ({ sessionId, sourceMessageId }), [sessionId, sourceMessageId]);
  // The initializer runs once, so a later `markdown` or `editable` doesn't rebuild the draft and
  // typed text survives a new render. Changes of `editable` reach it through the effect below.
  const [draft] = useState(() => createPlanDraft(planDocumentClient, plan, { text: markdown, isEditable: editable }));

  useEffect(() => {
    if (editable) return watchPlanEditability(transport, plan, draft);
    // This also resets `hasNewer`, so it has to come before the search for a newer plan, which may
    // set it again.
    draft.setEditable(false);
    return readSessionPlanDocument ? findNewerPlan(transport, plan, draft.showReplaced) : undefined;
  }, [draft, editable, readSessionPlanDocument, transport, plan]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each opening has a new revision, and reads again
  useEffect(() => {
    // `read` catches its own failures and puts them in the store, so its promise can be dropped.
    // If two reads overlap, the answer to the older one is ignored.
    if (readSessionPlanDocument) void draft.read();
  }, [draft, readSessionPlanDocument, documentReadRevision]);

  // The scope as it was at mounting, kept to be compared by content at the end. Stopping the watch
  // leaves `isEditable` as it is, so `leave` still sees the last known value.
  const [openedIn] = useState(getSessionScope);
  useEffect(
    () => () => {
      // By now the main process may write to another company's folder.
      if (isEqual(getSessionScope(), openedIn)) draft.leave();
    },
    [draft, openedIn],
  );
  return draft;
}
