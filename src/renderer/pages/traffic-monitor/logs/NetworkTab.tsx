/*
 * Shows a live request log with a search box, a button that empties this window's copy, and a pane
 * with the selected request's details. The feed hook holds the entries, the search narrows only
 * what the table gets, and the selection is looked up among all entries. A selected request
 * therefore stays in the pane when the search hides its row.
 */
import { useState } from "react";
import type { MainNetworkLogEntry } from "#shared/browser-mode/MainNetworkLogEntry.ts";
import { formatByteSize } from "../../../files/formatByteSize.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { type LogColumn, LogTable } from "./LogTable.tsx";
import { LogToolbar } from "./LogToolbar.tsx";
import { NetworkDetails } from "./NetworkDetails.tsx";
import { type LogFeed, useLogFeed } from "./useLogFeed.ts";

/**
 * Kept outside the component because the hook's effect depends on this object: a new one at each
 * render would subscribe and load again each time.
 */
const FEED: LogFeed<MainNetworkLogEntry> = {
  load: () => window.browserModeAPI.getMainNetworkLog(),
  subscribe: (listener) => window.browserModeAPI.onMainNetworkLog(listener),
};

const COLUMNS: LogColumn<MainNetworkLogEntry>[] = [
  // Paths differ at their ends, so it is their beginning that is cut.
  {
    title: "Name",
    // The right-to-left direction moves the cut to the left end, and `bdi` keeps the path itself
    // in its own reading order.
    show: ({ path }) => (
      <span dir="rtl" className="block truncate">
        <bdi>{path}</bdi>
      </span>
    ),
  },
  { title: "Status", className: "w-24", show: ({ error, status }) => error || (status ?? "pending") },
  { title: "Domain", className: "w-28", show: ({ hostname }) => hostname },
  { title: "Method", className: "w-20", show: ({ method }) => method },
  { title: "Initiator", className: "w-36", show: ({ initiator }) => initiator },
  { title: "Size", className: "w-20 text-right", show: ({ size }) => (size === null ? "—" : formatByteSize(size)) },
  { title: "Time", className: "w-24 text-right", show: ({ durationMs: ms }) => (ms === null ? "pending" : `${ms} ms`) },
];

/** The main process's requests to the browser-management service. */
export function NetworkTab() {
  const { entries, clear } = useLogFeed(FEED);
  const [search, setSearch] = useState("");
  const [selectedId, setSelectedId] = useState<string>();
  // The newest entry stands in until a row is clicked, and again when the clicked one is no longer
  // held, so without a click the details follow the log. With no entries this is undefined and the
  // pane stays empty.
  const selected = entries.find(({ id }) => id === selectedId) ?? entries[0];
  const wanted = search.toLowerCase();
  // The parts are joined without a gap, so a search can run from the end of the host into the
  // path.
  const shown = entries.filter((entry) =>
    (entry.hostname + entry.path + entry.initiator).toLowerCase().includes(wanted),
  );
  return (
    <div className="flex h-full">
      <div className="flex min-w-0 flex-1 flex-col">
        <LogToolbar placeholder="筛选请求" search={search} onSearch={setSearch}>
          <Button size="sm" variant="outline" onClick={clear}>
            清理
          </Button>
        </LogToolbar>
        <LogTable columns={COLUMNS} entries={shown} selectedId={selected?.id} onSelect={setSelectedId} />
      </div>
      <NetworkDetails entry={selected} />
    </div>
  );
}
