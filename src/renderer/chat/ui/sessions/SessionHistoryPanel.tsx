import { ChatsIcon } from "@phosphor-icons/react/Chats";
import { MagnifyingGlassIcon } from "@phosphor-icons/react/MagnifyingGlass";
import { useEffect, useState } from "react";
import { useTexts, useTranslation } from "../../../i18n/useTranslation.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { SearchInput } from "../../../ui-kit/controls/SearchInput.tsx";
import { StatusPanel } from "../../../ui-kit/feedback/StatusPanel.tsx";
import { LoadMoreMarker } from "../../../ui-kit/navigation/LoadMoreMarker.tsx";
import type { SessionHistoryPanelProps } from "../../../workbench/frame/regionSlots.ts";
import type { SessionListItem } from "../../runtime/transport/normalizeListings.ts";
import { DeleteSessionDialog } from "./DeleteSessionDialog.tsx";
import { SessionHistoryGroup } from "./SessionHistoryGroup.tsx";
import { SessionHistoryItem } from "./SessionHistoryItem.tsx";
import { SessionListStatus } from "./SessionListStatus.tsx";
import { groupSessionsByDate, SESSION_GROUPS } from "./sessionDates.ts";
import { sessionListTexts } from "./sessionListTexts.ts";
import { useSessionActions } from "./useSessionActions.ts";
import { useSessionSearch } from "./useSessionSearch.ts";

/** The user's sessions beside the chat: to search, open, rename, archive and delete. */
export function SessionHistoryPanel({ currentSessionId, visible, onNewSession, ...host }: SessionHistoryPanelProps) {
  const { t } = useTranslation("chat");
  const texts = useTexts(sessionListTexts);
  const [searchText, setSearchText] = useState("");
  const [toDelete, setToDelete] = useState<SessionListItem | null>(null);
  const actions = useSessionActions(host, setToDelete);
  const { keyword, query, sessions } = useSessionSearch(searchText);
  const { refetch, fetchNextPage } = query;
  const groups = groupSessionsByDate(sessions);

  useEffect(() => {
    if (visible) void refetch({ cancelRefetch: false });
  }, [visible, refetch]);

  const wantsMore = visible && query.hasNextPage && !query.isFetching && !query.isError;

  return (
    <div className="flex h-full flex-col text-sm">
      <div className="flex flex-col gap-1 px-2 pt-2">
        <SearchInput
          value={searchText}
          placeholder={t("session.searchPlaceholder")}
          fieldClassName="px-2.5"
          onChange={setSearchText}
        />
        <Button variant="ghost" className="justify-start px-2.5 text-primary" onClick={() => onNewSession()}>
          {t("session.newSession")}
        </Button>
      </div>
      <nav key={keyword} aria-label={texts("title")} className="min-h-0 flex-1 overflow-y-auto">
        <div className="px-2 pb-2">
          {SESSION_GROUPS.filter(({ id }) => groups[id].length > 0).map(({ id, titleKey }) => (
            <SessionHistoryGroup key={id} title={t(titleKey)} defaultCollapsed={id === "archived"}>
              {groups[id].map((session) => (
                <SessionHistoryItem
                  key={session.sessionId}
                  session={session}
                  isActive={session.sessionId === currentSessionId}
                  actions={actions}
                />
              ))}
            </SessionHistoryGroup>
          ))}
          {wantsMore && (
            <LoadMoreMarker
              early
              key={query.data?.pages.length}
              onReach={() => fetchNextPage({ cancelRefetch: false })}
            />
          )}
          <SessionListStatus query={query} />
          {query.isSuccess &&
            sessions.length === 0 &&
            (keyword ? (
              <StatusPanel icon={<MagnifyingGlassIcon />} description={texts("noMatches")} />
            ) : (
              <StatusPanel icon={<ChatsIcon />} title={texts("empty")} description={texts("emptyHint")} />
            ))}
        </div>
      </nav>
      {toDelete && (
        <DeleteSessionDialog
          title={toDelete.title}
          onConfirm={() => actions.remove(toDelete.sessionId)}
          onClose={() => setToDelete(null)}
        />
      )}
    </div>
  );
}
