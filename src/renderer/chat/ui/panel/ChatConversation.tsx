import { isActiveSessionStatus } from "@korvane/protocol";
import { type ReactNode, useCallback, useEffect, useRef, useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { Toast } from "../../../ui-kit/feedback/toast.ts";
import { useFileDropZone } from "../../../ui-kit/useFileDropZone.ts";
import { chatTelemetry } from "../../chatTelemetry.ts";
import { useChatTransport } from "../../runtime/ChatProvider.tsx";
import type { Chat } from "../../runtime/session/ChatClientProvider.tsx";
import { useChatActions } from "../../runtime/session/useChatActions.ts";
import type { ChatSessionContext } from "../../runtime/session/useChatConnection.ts";
import { useChatSessionView } from "../../runtime/session/useChatSessionView.ts";
import { PlanDecisionCard } from "../cards/PlanDecisionCard.tsx";
import { WaitingCardPanel } from "../cards/WaitingCardPanel.tsx";
import type { ChatComposerHandle } from "../composer/ChatComposerProps.ts";
import { FileDropOverlay } from "../composer/drop/FileDropOverlay.tsx";
import { useStickToBottom } from "../scrolling/useStickToBottom.ts";
import { ArtifactBrowserHost } from "../thread/artifacts/ArtifactBrowserHost.tsx";
import { ChatEmptyState } from "../thread/ChatEmptyState.tsx";
import { ChildTranscript } from "./ChildTranscript.tsx";
import { ConversationComposer } from "./ConversationComposer.tsx";
import { openPlanTab } from "./chatTabs.ts";
import { ScrollToLatestButton } from "./ScrollToLatestButton.tsx";
import { SubAgentSessionOverlay } from "./SubAgentSessionOverlay.tsx";
import { sendSuggestion } from "./sendSuggestion.ts";
import { TaskStepsBar } from "./TaskStepsBar.tsx";
import { ThreadViewport } from "./ThreadViewport.tsx";
import { useOpenWaiting } from "./useOpenWaiting.ts";
import { usePlanReviewResolution } from "./usePlanReviewResolution.ts";
import { ViewApprovalButton } from "./ViewApprovalButton.tsx";
import type { Visit } from "./Visit.ts";

interface ChatConversationProps {
  chat: Chat;
  context: ChatSessionContext;
  /**
   * Its `hasFailed` is true only when nothing had been on screen before the failure, so a failed
   * reread leaves the composer usable.
   */
  visit: Visit;
  /** Takes the thread's place until the session is loaded. The composer is there from the start. */
  standIn: ReactNode;
}

/** The thread, and below it whatever the user can do now: answer a card, decide on a plan, or write. */
export function ChatConversation({ chat, context, visit, standIn }: ChatConversationProps) {
  const { host, sessionId, title, composer } = visit;
  const { selectedModelRef: modelRef, selectedModelDisplayName: modelDisplayName } = composer.model;
  const { t } = useTranslation("chat");
  const session = useChatSessionView(useChatTransport(), chat, context, { modelRef, modelDisplayName }, chatTelemetry);
  const actions = useChatActions({ session, onMessageSubmitted: composer.onMessageSubmitted });
  const { messages, sessionStatus, isStreaming, isRequestPending } = session;
  // Filled by the composer below, and null until that is mounted, which is why calls through it
  // are optional.
  const composerRef = useRef<ChatComposerHandle>(null);
  /** It lies over the conversation. */
  const [child, setChild] = useState<{ sessionId: string; iconIndex: number } | null>(null);
  // Captures nothing but a state setter, so the thread gets the same function at every render.
  const openChild = useCallback((sessionId: string, iconIndex: number) => setChild({ sessionId, iconIndex }), []);

  // Makes the thread read-only, hides the composer and rules out every decision.
  const isChildSession = session.readonlyReason === "SUB_AGENT_SESSION";
  // ChatVisit passes `false` when there is nothing to stand in for. A loading indicator and a load
  // error are both elements, so a failed session counts as not loaded too.
  const isLoaded = !standIn;
  // The agent takes none for an archived session, whose composer says so.
  const takesDecisions = isLoaded && !isChildSession && !session.archived;
  // Called even when the session takes no decisions, since hooks have to run at every render. The
  // next line drops the result instead, and with it both the card and the button that sends an
  // answer again.
  const openWaiting = useOpenWaiting(session);
  const waiting = takesDecisions ? openWaiting : null;
  const plan = usePlanReviewResolution({
    sessionId,
    planReview: session.planReview,
    chat,
    context,
    onPlanModeEnded: () => composer.setRequestedMode(undefined),
  });
  // The other kind, "untaken", gets no card, only a button that submits the same answers again. If
  // the status is still "waiting" then, `showsCard` is false unless a plan shows, and `takesText`
  // is false with it.
  const showsWaiting = waiting?.kind === "open";
  // A scheduled run in this session has to end first.
  const takesPlan = takesDecisions && !isActiveSessionStatus(sessionStatus);
  const showsPlan = takesPlan && plan.reviewKey !== null && !plan.isLocallyResolving;
  const showsCard = showsWaiting || showsPlan;

  // Stays true beneath a card: the composer is told separately that it is covered. A session that
  // waits without a card to answer takes no text, because nothing on screen would say what is
  // asked.
  const takesText =
    composer.isEditable && !visit.hasFailed && !session.readonly && (sessionStatus !== "waiting" || showsCard);
  // For what goes around the card, namely file drops, suggestions and sending, which all stop
  // while one shows.
  const editable = takesText && !showsCard;
  // Stricter than `editable`: during loading the user can already write, but `isLoaded` holds the
  // message back. A model reference of blanks only is trimmed to "" and counts as none. A plan
  // dismissed here allows sending even where `session.canSend` is false, but overrides none of the
  // other conditions.
  const canSend =
    editable &&
    composer.isAgentReady &&
    isLoaded &&
    !composer.isAuthorizationPending &&
    Boolean(modelRef?.trim()) &&
    (session.canSend || plan.isLocallyDismissed);
  // The drop handlers sit on the outermost element, which also contains the overlay and isn't
  // inert. Without the check for `child`, files dropped on a sub-agent's transcript would land in
  // the composer beneath it.
  const { isDragging, dropProps } = useFileDropZone({
    enabled: editable && !child,
    onFiles: (files) => composerRef.current?.addDroppedFiles(files),
  });

  const { containerRef, atBottom, scrollToBottom } = useStickToBottom([messages, isStreaming, session.recommendation]);
  // A card takes its height from the thread, so the end is brought back into view when one
  // appears. `void` makes the effect return undefined, as React takes a returned value for a
  // cleanup function.
  useEffect(() => void (showsCard && scrollToBottom()), [showsCard, scrollToBottom]);
  // Follows the start of a run even if the user had scrolled up. New messages don't trigger it
  // again, so they can scroll away while it streams.
  useEffect(() => void (isStreaming && scrollToBottom()), [isStreaming, scrollToBottom]);
  // Covers the gap between a request and its first output. A pending request counts only with
  // "in_progress": an answer on its way while the status is "waiting" doesn't bring up the button
  // that scrolls down.
  const isWorking = isStreaming || (isRequestPending && sessionStatus === "in_progress");
  // With a retry or an error to tell of, a thread without messages is not empty, and the welcome
  // must not take its place.
  const isEmpty = messages.length === 0 && !session.modelRetry && !session.runError;
  // `||` also replaces an empty title. Without a child the fallback is computed too, but then no
  // overlay uses it.
  const childTitle = (child && session.subAgentStatuses.get(child.sessionId)?.title) || t("subagent.untitled");

  return (
    <div {...dropProps} className="relative flex min-h-0 flex-1 flex-col">
      <div inert={child !== null} className="contents">
        <ArtifactBrowserHost className="min-h-24">
          {composer.notice && (
            <Toast
              key={composer.notice.id}
              open
              portal={false}
              description={composer.notice.message}
              className="absolute inset-x-3 top-3 z-10 mx-auto"
              onClose={composer.closeNotice}
            />
          )}
          <ThreadViewport
            session={session}
            sessionTitle={title}
            isActive={host.visible}
            containerRef={containerRef}
            emptyState={standIn || (isEmpty && <ChatEmptyState />)}
            readOnly={isChildSession}
            isSubAgentSession={isChildSession}
            optimisticPlanReviewReadOnly={plan.isLocallyResolving}
            suppressedRecommendationSourceMessageId={plan.suppressedRecommendationSourceMessageId}
            onRetry={actions.retry}
            onFeedback={actions.submitFeedback}
            onOpenFile={host.onOpenFile}
            onOpenPlan={(opened) => sessionId && openPlanTab({ ...opened, sessionId })}
            onOpenSubAgent={openChild}
            onRecommendationSelect={editable ? (text) => sendSuggestion(composerRef.current, text) : undefined}
          />
          {isWorking && !atBottom && <ScrollToLatestButton onClick={scrollToBottom} />}
        </ArtifactBrowserHost>
        <div className="mx-auto flex min-h-0 w-full max-w-3xl flex-col px-3 pt-px pb-2">
          {!showsCard && messages.length > 0 && <TaskStepsBar taskSteps={session.taskSteps} />}
          {waiting?.kind === "untaken" && (
            <Button
              variant="outline"
              className="mb-2"
              disabled={isRequestPending}
              onClick={() => actions.sendWaitingAnswer(waiting.waitingId, waiting.answers, waiting.version)}
            >
              {t("approval.history.retrySubmission")}
            </Button>
          )}
          {waiting?.kind === "open" && (
            <WaitingCardPanel
              {...waiting}
              topic={title}
              sessionId={sessionId}
              onSubmit={(waitingId, answers, onTaken) =>
                actions.sendWaitingAnswer(waitingId, answers, waiting.version, onTaken)
              }
              onOpenFile={host.onOpenFile}
              renderDetailsAction={(card, waitingId) => <ViewApprovalButton {...{ sessionId, waitingId, card }} />}
            />
          )}
          {plan.reviewKey && (
            // Only hidden while its decision is on its way, so that it can tell of a failure, or during a scheduled run.
            <div hidden={!showsPlan} className="contents">
              <PlanDecisionCard key={plan.reviewKey} reviewKey={plan.reviewKey} topic={title} onAction={plan.decide} />
            </div>
          )}
          <div hidden={isChildSession || visit.hasFailed}>
            <ConversationComposer
              {...{ visit, context, composerRef, isLoaded, canSend }}
              editable={takesText}
              isCovered={showsCard}
              send={actions.send}
              stop={actions.stop}
              canStop={session.canStop}
              archived={session.archived}
              readonly={session.readonly}
              skills={session.skills}
              loadSkills={session.loadSkills}
              contextStrip={session.contextStrip}
              sessionProject={session.sessionProject}
            />
          </div>
        </div>
      </div>
      {child && (
        <SubAgentSessionOverlay title={childTitle} iconIndex={child.iconIndex} onClose={() => setChild(null)}>
          <ChildTranscript
            sessionId={child.sessionId}
            title={childTitle}
            isActive={host.visible}
            onOpenFile={host.onOpenFile}
          />
        </SubAgentSessionOverlay>
      )}
      {isDragging && <FileDropOverlay />}
    </div>
  );
}
