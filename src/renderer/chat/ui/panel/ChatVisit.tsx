import { useEffect, useState, useSyncExternalStore } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { getAppState } from "../../../shell/state/useAppStateStore.ts";
import { Loading } from "../../../ui-kit/feedback/Loading.tsx";
import { useOwnClicks } from "../../../ui-kit/repeatedClicks.ts";
import { useAssistantPanelStore } from "../../../workbench/assistant/useAssistantPanelStore.ts";
import type { ChatPanelHostProps } from "../../../workbench/frame/regionSlots.ts";
import { useChatTransport } from "../../runtime/ChatProvider.tsx";
import { ChatClientProvider } from "../../runtime/session/ChatClientProvider.tsx";
import { useChatSession } from "../../runtime/session/useChatSession.ts";
import { RecentSessionsPopover } from "../sessions/RecentSessionsPopover.tsx";
import { ChatConversation } from "./ChatConversation.tsx";
import { ChatPanelHeader } from "./ChatPanelHeader.tsx";
import { ContextFiles } from "./ContextFiles.tsx";
import { RereadError } from "./RereadError.tsx";
import { reportChatLoadFailure } from "./reportChatLoadFailure.ts";
import { SessionLoadError } from "./SessionLoadError.tsx";
import { useKeepUndelivered } from "./useKeepUndelivered.ts";
import { useVisitComposer } from "./useVisitComposer.ts";
import type { Visit } from "./Visit.ts";

interface ChatVisitProps {
  host: ChatPanelHostProps;
  visitKey: number;
  /** What is cached of one of these may be from the middle of a run. */
  seenSessionIds: Set<string>;
}

const LOADING_DELAY_MS = 400;

/** One session, or a new one, from the moment it is chosen until another is. The header stays whatever goes wrong. */
export function ChatVisit({ host, visitKey, seenSessionIds }: ChatVisitProps) {
  const { actions } = host;
  const { t } = useTranslation("chat");
  const transport = useChatTransport();
  // When the whole panel is mounted anew, a session that began in this visit is opened like any other.
  const [firstSessionId] = useState(() => host.sessionId ?? useAssistantPanelStore.getState().resolvedNewSessionId);
  const [isSeen] = useState(() => firstSessionId !== null && seenSessionIds.has(firstSessionId));
  const session = useChatSession({
    transport,
    sessionId: firstSessionId,
    restoreActiveSession: isSeen,
    isFirstOpening: !isSeen,
  });
  const { resolvedSessionId: sessionId, error, context } = session;

  useEffect(() => {
    if (!sessionId) return;
    seenSessionIds.add(sessionId);
    if (!firstSessionId) useAssistantPanelStore.getState().syncResolvedSessionId(sessionId, visitKey);
  }, [sessionId, firstSessionId, visitKey, seenSessionIds]);

  useEffect(() => {
    // While the agent is away, as for a backup, that is what is wrong, and it is told of apart.
    if (error && getAppState().contextReady) reportChatLoadFailure({ sessionId: sessionId ?? "", error });
  }, [error, sessionId]);

  const { subscribe, getSnapshot } = context.runtime;
  const liveTitle = useSyncExternalStore(subscribe, () => getSnapshot().state.control.sessionTitle);
  const isAsked = useSyncExternalStore(subscribe, () => getSnapshot().state.control.sessionStatus === "waiting");
  const title = host.title || liveTitle || context.sessionDetail?.title;
  const composer = useVisitComposer({ visitKey, firstSessionId, sessionId });
  useKeepUndelivered(context, composer);
  // What is on screen stays when it can't be read again.
  const [isOnScreen, setOnScreen] = useState(false);
  if (!isOnScreen && !session.isLoading && !error) setOnScreen(true);
  // The list that a double click chooses from lies over the chat, and closes at its first half.
  const ownClicks = useOwnClicks();
  const visit: Visit = { host, sessionId, title, composer, hasFailed: error !== null && !isOnScreen };
  const standIn = session.isLoading ? (
    <Loading loading type="container" delay={LOADING_DELAY_MS} loadingText={t("session.loading")} className="h-full" />
  ) : (
    visit.hasFailed && (
      <SessionLoadError
        sessionId={sessionId}
        error={error}
        onReload={session.reloadSnapshot}
        onNewSession={host.onNewSession}
      />
    )
  );

  return (
    <div
      role="none"
      data-slot="chat"
      className="flex h-full flex-col"
      onMouseDownCapture={ownClicks}
      onClickCapture={ownClicks}
    >
      <ChatPanelHeader
        title={title || (firstSessionId ? "" : t("chat.newSession"))}
        draggable={window.desktopAPI?.platform === "darwin"}
        historyOpen={host.historyOpen}
        rightActions={<ContextFiles {...{ sessionId, isAsked }} isActive={host.visible} onOpenFile={host.onOpenFile} />}
        recentSessions={
          <RecentSessionsPopover
            currentSessionId={sessionId}
            visible={host.visible}
            onSelectSession={host.onSelectSession}
            onShowAllSessions={actions.toggleAssistantHistory}
          />
        }
        onNewSession={host.onNewSession}
        onToggleHistoryPanel={actions.toggleAssistantHistory}
        onClose={actions.toggleAssistant}
      />
      {error && isOnScreen && <RereadError isReading={session.isFetching} onReload={session.reloadSnapshot} />}
      <ChatClientProvider
        clientKey={standIn ? "none" : session.runtimeKey}
        snapshot={standIn ? null : session.snapshot}
        connection={session.connection}
        live={!standIn && session.live}
      >
        {(chat) => <ChatConversation chat={chat} context={context} visit={visit} standIn={standIn} />}
      </ChatClientProvider>
    </div>
  );
}
