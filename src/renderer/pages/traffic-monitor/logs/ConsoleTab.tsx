/*
 * Shows a live console log that can be searched and narrowed to one level. The feed brings a
 * snapshot and then single entries, each given its search text on the way in; `useLogFeed` holds
 * them, the tab filters them and turns them round, and a virtualizer draws only the rows near the
 * visible part.
 */
import { useVirtualizer } from "@tanstack/react-virtual";
import { memo, useCallback, useMemo, useRef, useState } from "react";
import type { BrowserConsoleLogEntry } from "#shared/browser-mode/BrowserConsoleLogEntry.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { JsonTree } from "../JsonTree.tsx";
import { ChoiceButtons, LogToolbar } from "./LogToolbar.tsx";
import { formatLogTime } from "./logFormats.ts";
import { type LogFeed, useLogFeed } from "./useLogFeed.ts";

/**
 * `searchText` is in lower case, so whatever is compared with it must be too.
 */
type ConsoleEntry = BrowserConsoleLogEntry & { searchText: string };

const FEED: LogFeed<ConsoleEntry> = {
  // Turned round because the feed keeps the newest entry first; the tab turns the list back for
  // display.
  load: async () => (await window.browserModeAPI.getConsoleLogSnapshot()).map(withSearchText).reverse(),
  subscribe: (listener) => window.browserModeAPI.onDevToolsConsoleLog((entry) => listener(withSearchText(entry))),
};
const LEVELS = { all: "all", log: "log", warn: "warn", error: "error" };
const LEVEL_COLORS = { log: "text-info", warn: "text-warning", error: "text-destructive" };
/**
 * Only a first guess for rows not drawn yet. Each drawn row is measured, since long messages and
 * opened details make it taller.
 */
const ESTIMATED_ROW_HEIGHT = 56;

/** What the main process logs about the browsers, oldest first. */
export function ConsoleTab() {
  const { entries, clear } = useLogFeed(FEED);
  const [search, setSearch] = useState("");
  const [level, setLevel] = useState<keyof typeof LEVELS>("all");
  const shown = useMemo(() => {
    const wanted = search.toLowerCase();
    // With "all" chosen each entry passes, because "all" is in the pair being searched; with
    // "warn" only entries of that level do. An empty search matches everything. `filter` makes a
    // new array, so `reverse` leaves the feed's own list as it was.
    return entries
      .filter((entry) => [entry.level, "all"].includes(level) && entry.searchText.includes(wanted))
      .reverse();
  }, [entries, search, level]);
  const scroller = useRef<HTMLDivElement>(null);
  const rows = useVirtualizer({
    count: shown.length,
    // The key below is the entry's id rather than its place, so a measured height stays with its
    // entry when a filter moves it to another row.
    getScrollElement: () => scroller.current,
    getItemKey: useCallback((index: number) => shown[index]?.id ?? index, [shown]),
    estimateSize: () => ESTIMATED_ROW_HEIGHT,
    overscan: 8,
  });
  return (
    <div className="flex h-full flex-col">
      <LogToolbar placeholder="筛选日志" search={search} onSearch={setSearch}>
        <ChoiceButtons labels={LEVELS} chosen={level} onChoose={setLevel} />
        <Button size="sm" variant="outline" onClick={clear}>
          清理
        </Button>
      </LogToolbar>
      <div ref={scroller} className="min-h-0 flex-1 overflow-y-auto">
        <ol className="relative" style={{ height: rows.getTotalSize() }}>
          {rows.getVirtualItems().map(({ key, index, start }) => (
            <li
              key={key}
              ref={rows.measureElement}
              data-index={index}
              className="absolute w-full"
              style={{ top: start }}
            >
              {shown[index] && <ConsoleRow entry={shown[index]} />}
            </li>
          ))}
        </ol>
      </div>
    </div>
  );
}

/**
 * Scrolling draws the tab again and again; memo spares the rows whose entry is still the same
 * object.
 */
const ConsoleRow = memo(function ConsoleRow({ entry }: { entry: ConsoleEntry }) {
  const { timestamp, level, message, details } = entry;
  return (
    <div className="grid grid-cols-[4.5rem_3rem_minmax(0,1fr)] border-border border-b px-6 py-2 font-mono text-xs">
      <span className="text-muted-foreground">{formatLogTime(timestamp)}</span>
      <span className={LEVEL_COLORS[level]}>{level}</span>
      <div className="wrap-anywhere">
        {message}
        {details !== undefined && details !== null && <JsonTree value={{ details }} />}
      </div>
    </div>
  );
});

/**
 * Done once for each entry, so that typing in the search box doesn't turn all the details into
 * JSON again.
 */
function withSearchText(entry: BrowserConsoleLogEntry): ConsoleEntry {
  return { ...entry, searchText: (entry.message + jsonTextOf(entry.details)).toLowerCase() };
}

function jsonTextOf(details: unknown): string {
  try {
    // Null details become undefined, for which `JSON.stringify` gives undefined and not a string,
    // hence the second fallback. Otherwise a search for "null" would find each entry with null
    // details.
    return JSON.stringify(details ?? undefined) ?? "";
  } catch {
    // Circular data and BigInt values make `JSON.stringify` throw. Such an entry can still be
    // found by its message.
    return "";
  }
}
