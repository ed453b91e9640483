import { ChatsIcon } from "@phosphor-icons/react/Chats";
import { MagnifyingGlassIcon } from "@phosphor-icons/react/MagnifyingGlass";
import { type ReactNode, useEffect, useState } from "react";
import { useTexts, useTranslation } from "../../../i18n/useTranslation.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { SearchInput } from "../../../ui-kit/controls/SearchInput.tsx";
import { useCurrentMinute } from "../../../ui-kit/date/useCurrentMinute.ts";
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
import { useListedSessions } from "./useListedSessions.ts";
import { useSessionActions } from "./useSessionActions.ts";
import { useSessionSearch } from "./useSessionSearch.ts";

const [today, thisWeek, earlier, archivedGroup] = SESSION_GROUPS;
const datedGroups = [today, thisWeek, earlier];

/** The user's sessions beside the chat: to search, open, rename, archive and delete. */
export function SessionHistoryPanel({ currentSessionId, visible, onNewSession, ...host }: SessionHistoryPanelProps) {
  const { t } = useTranslation("chat");
  const texts = useTexts(sessionListTexts);
  const [searchText, setSearchText] = useState("");
  const [toDelete, setToDelete] = useState<SessionListItem | null>(null);
  const actions = useSessionActions(host, setToDelete);
  const { keyword, query, sessions } = useSessionSearch(searchText);
  const archived = useListedSessions({ archived: true });
  const { refetch } = query;
  const { refetch: refetchArchived } = archived.query;
  const groups = groupSessionsByDate(keyword ? sessions : [...sessions, ...archived.sessions], useCurrentMinute());
  const isEmpty = SESSION_GROUPS.every(({ id }) => groups[id].length === 0);

  useEffect(() => {
    if (!visible) return;
    void refetch({ cancelRefetch: false });
    void refetchArchived({ cancelRefetch: false });
  }, [visible, refetch, refetchArchived]);

  const showGroup = ({ id, titleKey }: (typeof SESSION_GROUPS)[number], end?: ReactNode) =>
    groups[id].length > 0 && (
      <SessionHistoryGroup key={id} title={t(titleKey)} defaultCollapsed={id === "archived"} end={end}>
        {groups[id].map((session) => (
          <SessionHistoryItem
            key={session.sessionId}
            session={session}
            isActive={session.sessionId === currentSessionId}
            actions={actions}
          />
        ))}
      </SessionHistoryGroup>
    );

  return (
    <div className="flex h-full flex-col text-sm">
      <div className="flex flex-col gap-1 px-2 pt-2">
        <SearchInput
          value={searchText}
          placeholder={t("session.searchPlaceholder")}
          fieldClassName="px-2.5"
          onChange={setSearchText}
        />
        <Button variant="ghost" className="justify-start px-2.5 text-primary" onClick={onNewSession}>
          {t("session.newSession")}
        </Button>
      </div>
      <nav key={keyword} aria-label={texts("title")} className="min-h-0 flex-1 overflow-y-auto">
        <div className="px-2 pb-2">
          {datedGroups.map((group) => showGroup(group))}
          <MorePages query={query} visible={visible} />
          {showGroup(archivedGroup, <MorePages query={archived.query} visible={visible} />)}
          {query.isSuccess &&
            !archived.query.isPending &&
            isEmpty &&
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

/** Reads on as the end of the rows comes near. Of a folded group, that is never. */
function MorePages({ query, visible }: Pick<ReturnType<typeof useListedSessions>, "query"> & { visible: boolean }) {
  const wantsMore = visible && query.hasNextPage && !query.isFetching && !query.isError;
  return (
    <>
      {wantsMore && (
        <LoadMoreMarker
          early
          key={query.data?.pages.length}
          onReach={() => query.fetchNextPage({ cancelRefetch: false })}
        />
      )}
      <SessionListStatus query={query} />
    </>
  );
}
