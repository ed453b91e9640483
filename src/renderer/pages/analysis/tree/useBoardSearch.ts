import type { BoardTreeNodeRef } from "@korvane/protocol";
import { useEffect, useState } from "react";
import { trackTelemetryEvent } from "../../../telemetry/trackTelemetryEvent.ts";
import { dashboardTreeClient } from "../service/dashboardClients.ts";

const SEARCH_DELAY_MS = 300;
const MAX_RECENT = 3;
const MAX_HITS = 20;

/** The hits for a text, once the typing pauses; for a blank one, what was opened last. An older answer is dropped. */
export function useBoardSearch(searchText: string, isOpen: boolean) {
  const query = searchText.trim();
  const [recent, setRecent] = useState<BoardTreeNodeRef[]>([]);
  const [hits, setHits] = useState<BoardTreeNodeRef[]>([]);
  /** The text that `hits` is for, or that couldn't be searched for. */
  const [answered, setAnswered] = useState({ query: "", hasFailed: false });

  const wantsRecent = isOpen && !query;
  useEffect(() => {
    if (!wantsRecent) return;
    return unlessOvertaken(dashboardTreeClient.getRecentOpenNodes({ limit: MAX_RECENT }), ({ items }) =>
      setRecent(items),
    );
  }, [wantsRecent]);

  useEffect(() => {
    if (!query) {
      setHits([]);
      return setAnswered({ query, hasFailed: false });
    }
    let dropAnswer = () => {};
    const timer = setTimeout(() => {
      dropAnswer = unlessOvertaken(
        dashboardTreeClient.searchNodes({ query, limit: MAX_HITS }),
        ({ items, total }) => {
          setHits(items);
          setAnswered({ query, hasFailed: false });
          const scope = { search_scope: "dashboard_tree", filter_count: 0 } as const;
          trackTelemetryEvent("dashboard_search_submitted", {
            ...scope,
            result_count: total,
            has_result: total > 0,
          });
        },
        () => setAnswered({ query, hasFailed: true }),
      );
    }, SEARCH_DELAY_MS);
    return () => {
      clearTimeout(timer);
      dropAnswer();
    };
  }, [query]);

  return { query, recent, hits, isSearching: answered.query !== query, hasFailed: answered.hasFailed };
}

/** Returns the function that makes both listeners deaf. */
function unlessOvertaken<Answer>(
  request: Promise<Answer>,
  onAnswer: (answer: Answer) => void,
  onFailure = () => {},
): () => void {
  let isOvertaken = false;
  request.then(
    (answer) => isOvertaken || onAnswer(answer),
    () => isOvertaken || onFailure(),
  );
  return () => {
    isOvertaken = true;
  };
}
