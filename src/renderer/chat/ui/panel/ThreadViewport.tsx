/*
 * Draws a session's messages in the element that scrolls, or an empty state in their place. The
 * thread's code is split off and loaded on demand, with a prefetch once the browser is idle. The
 * thread gets the session's fields first, then the handlers bound to the session's id, then the
 * caller's props, so a later one wins over an earlier one of the same name.
 */
import { isTerminalSessionStatus } from "@korvane/protocol";
import { lazy, type ReactNode, type Ref, Suspense, useEffect } from "react";
import { ProjectFolder } from "../../../markdown/linkedFileContexts.ts";
import { useChatTransport } from "../../runtime/ChatProvider.tsx";
import type { ChatSessionView } from "../../runtime/session/useChatSessionView.ts";
import { TurnActionResultsCard } from "../thread/actions/TurnActionResultsCard.tsx";
import type { MessageThreadProps } from "../thread/MessageThread.tsx";
import { openApprovalTab, openReplayTab, openResultsTab } from "./chatTabs.ts";

/**
 * Shared by the prefetch and the lazy component. A module is loaded once, so a thread drawn after
 * the prefetch finds its code there.
 */
const importThread = () => import("../thread/MessageThread.tsx");
const MessageThread = lazy(async () => ({ default: (await importThread()).MessageThread }));

interface ThreadViewportProps extends Partial<MessageThreadProps> {
  session: ChatSessionView;
  sessionTitle: string | undefined;
  /** False while the panel is hidden. */
  isActive: boolean;
  /** Stands in the thread's place. */
  emptyState?: ReactNode;
  containerRef: Ref<HTMLDivElement>;
}

/** The thread in the element that scrolls, with the tabs that it opens. */
export function ThreadViewport({
  session,
  sessionTitle,
  isActive,
  emptyState,
  containerRef,
  ...thread
}: ThreadViewportProps) {
  // With all that draws an answer it is the better part of the assistant's code, which no first letter has to wait for.
  useEffect(() => {
    // A failed prefetch is swallowed, since nobody waits for it; the lazy component calls the
    // import itself when it is drawn.
    const whenIdle = requestIdleCallback(() => void importThread().catch(() => {}));
    return () => cancelIdleCallback(whenIdle);
  }, []);
  const transport = useChatTransport();
  const { resolvedSessionId: sessionId, recommendation } = session;
  // Recommendations show only at rest. A request that is pending and has had no event yet hides
  // them, as the status may still be that of the run before. Once an event has come, the status
  // and isStreaming decide alone.
  const isAtRest =
    isTerminalSessionStatus(session.sessionStatus) &&
    !session.isStreaming &&
    (!session.isRequestPending || session.hasReceivedAgUiEvent);

  // Without an id these handlers have nothing to open, and spreading null adds no props.
  const ofSession: Partial<MessageThreadProps> | null = sessionId
    ? {
        onToolCallClick: (toolCallId) => openReplayTab(sessionId, sessionTitle, toolCallId),
        // The details may belong to another session than the one shown, so the id in detailRef
        // goes first. The card's id is set after the preview is spread and replaces one found
        // there.
        onOpenApprovalDetails: ({ detailRef, waitingId, cardId, preview }) =>
          openApprovalTab(detailRef?.sessionId ?? sessionId, waitingId, { ...preview, id: cardId }),
        renderTurnActions: (turnId) => (
          <TurnActionResultsCard {...{ transport, sessionId, turnId, isActive }} onOpen={openResultsTab} />
        ),
      }
    : null;

  return (
    <div
      ref={containerRef}
      data-slot="thread"
      className="min-h-0 flex-1 overflow-y-auto overflow-x-hidden [scrollbar-gutter:stable]"
    >
      {emptyState || (
        <Suspense>
          <ProjectFolder value={session.sessionProject?.path}>
            <MessageThread
              {...session}
              modelSwitchMap={session.modelSwitchByMessageId}
              recommendations={isAtRest ? recommendation?.recommendations : undefined}
              recommendationTurnId={recommendation?.latestTurnId}
              {...ofSession}
              {...thread}
            />
          </ProjectFolder>
        </Suspense>
      )}
    </div>
  );
}
