import { useEffect, useRef, useState } from "react";
import { chatTelemetry } from "../../chatTelemetry.ts";
import { useListedSessions } from "./useListedSessions.ts";

const SEARCH_DELAY_MS = 300;

/** The sessions that aren't archived: all, or, once the typing pauses, those whose title has the text. */
export function useSessionSearch(searchText: string) {
  const [keyword, setKeyword] = useState("");
  useEffect(() => {
    const timer = setTimeout(() => setKeyword(searchText.trim()), SEARCH_DELAY_MS);
    return () => clearTimeout(timer);
  }, [searchText]);

  const { query, sessions } = useListedSessions({ keyword, archived: false });

  const lastReported = useRef("");
  const resultCount = query.isSuccess && !query.isFetching ? sessions.length : null;
  useEffect(() => {
    if (!keyword || keyword === lastReported.current || resultCount === null) return;
    lastReported.current = keyword;
    chatTelemetry.track({
      name: "search_submitted",
      properties: {
        searchScope: "session_history",
        searchEntry: "history_panel",
        filterCount: 0,
        resultCount,
        hasResult: resultCount > 0,
      },
    });
  }, [keyword, resultCount]);

  return { keyword, query, sessions };
}
