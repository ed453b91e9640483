import { uniqBy } from "es-toolkit";
import { useMemo } from "react";
import { useChatTransport } from "../../runtime/ChatProvider.tsx";
import type { SessionListFilters } from "../../runtime/queries/chatQueryKeys.ts";
import { useChatSessionList } from "../../runtime/queries/sessionQueries.ts";

/** The sessions of all pages so far. One that moved in the list between two pages is there once. */
export function useListedSessions(filters?: SessionListFilters) {
  const query = useChatSessionList(useChatTransport(), filters);
  const pages = query.data?.pages;
  const sessions = useMemo(
    () => uniqBy(pages?.flatMap((page) => page.sessions) ?? [], ({ sessionId }) => sessionId),
    [pages],
  );
  return { query, sessions };
}
