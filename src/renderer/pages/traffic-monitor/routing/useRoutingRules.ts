import { isEqual } from "es-toolkit";
import { useEffect, useEffectEvent, useState } from "react";
import {
  type RoutingRulesPage,
  type RoutingRulesQuery,
  RULES_PAGE_SIZE,
} from "#shared/browser-mode/routingMonitorRecords.ts";

/** Names the pack whose rules are wanted. */
export type RoutingPackId = Pick<RoutingRulesPage, "scope" | "version">;

export type RulesState =
  { status: "unavailable" | "loading" | "failed" } | { status: "loaded"; page: RoutingRulesPage };

const SEARCH_SETTLES_MS = 150;
const EVERY_RULE: RoutingRulesQuery = { search: "", action: "all", type: "all", offset: 0, limit: RULES_PAGE_SIZE };

/** One page of a pack's rules. An answer shows only under the very pack and query that asked for it. */
export function useRoutingRules({ scope, version }: RoutingPackId) {
  const [query, setQuery] = useState(EVERY_RULE);
  const [settledSearch, setSettledSearch] = useState("");
  const [attempt, setAttempt] = useState(0);
  const [answer, setAnswer] = useState<{ key: string; state: RulesState }>();
  const hasPack = scope !== null && version !== null;
  const key = hasPack && query.search === settledSearch ? JSON.stringify([scope, version, query, attempt]) : null;

  useEffect(() => {
    const timer = setTimeout(() => setSettledSearch(query.search), SEARCH_SETTLES_MS);
    return () => clearTimeout(timer);
  }, [query.search]);

  const fetchPage = useEffectEvent((key: string) => {
    let isCurrent = true;
    window.browserModeAPI.getTrafficRoutingRules(query).then(
      (page) => {
        if (!isCurrent || page.version !== version || !isEqual(page.scope, scope)) return;
        // The pack has shrunk beneath this page.
        if (page.total > 0 && page.offset >= page.total) setQuery((held) => ({ ...held, offset: 0 }));
        else setAnswer({ key, state: { status: "loaded", page } });
      },
      () => isCurrent && setAnswer({ key, state: { status: "failed" } }),
    );
    return () => {
      isCurrent = false;
    };
  });
  useEffect(() => (key === null ? undefined : fetchPage(key)), [key]);

  const state: RulesState = answer?.key === key ? answer.state : { status: hasPack ? "loading" : "unavailable" };
  return {
    query,
    state,
    /** Goes back to the first page, unless the change names another. */
    changeQuery: (change: Partial<RoutingRulesQuery>) => setQuery((held) => ({ ...held, offset: 0, ...change })),
    retry: () => setAttempt(attempt + 1),
  };
}
