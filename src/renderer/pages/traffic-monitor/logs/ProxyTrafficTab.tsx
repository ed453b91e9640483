/*
 * Shows a live traffic log with counters, route and status filters, a domain search and a details
 * pane. One test, `passes`, serves both the counters and the filter buttons, so a counter agrees
 * with what its button shows while no domain is searched for. The selection is kept as an id and
 * looked up at each render, so the details follow an entry when a newer copy of it arrives.
 */
import { TrashIcon } from "@phosphor-icons/react/Trash";
import { type ReactNode, useState } from "react";
import type { TrafficLogEntry } from "#shared/browser-mode/trafficRecords.ts";
import { formatByteSize } from "../../../files/formatByteSize.ts";
import { IconButton } from "../../../ui-kit/controls/IconButton.tsx";
import { RouteBadge } from "../RouteBadge.tsx";
import { type LogColumn, LogTable } from "./LogTable.tsx";
import { ChoiceButtons, LogToolbar } from "./LogToolbar.tsx";
import { formatLogTime } from "./logFormats.ts";
import { type LogFeed, useLogFeed } from "./useLogFeed.ts";

const FEED: LogFeed<TrafficLogEntry> = {
  // The reply wraps the entries in an object, while the hook wants the bare list.
  load: async () => (await window.browserModeAPI.getTrafficLog()).entries,
  subscribe: (listener) => window.browserModeAPI.onTrafficLog(listener),
  // A reset empties this window's copy too, and makes the hook ignore a history that is still
  // loading.
  subscribeReset: (listener) => window.browserModeAPI.onTrafficLogReset(listener),
};

type RouteFilter = keyof typeof FILTERS;
/**
 * The keys are compared with an entry's route and status as they stand, so they must be spelled
 * like those values. Their order is that of the buttons.
 */
const FILTERS = { all: "全部", DIRECT: "DIRECT", PROXY: "PROXY", failed: "错误" };
const COUNTERS: [RouteFilter, string][] = [
  ["all", "全部请求"],
  ["DIRECT", "直连"],
  ["PROXY", "代理"],
  ["failed", "错误"],
];
/**
 * By an entry's status, for the table and the details alike.
 */
const STATUS_COLORS = { failed: "text-destructive", pending: "text-warning", completed: "text-success" };

const COLUMNS: LogColumn<TrafficLogEntry>[] = [
  { title: "时间", className: "w-26", show: ({ startedAt }) => formatLogTime(startedAt) },
  { title: "域名", show: ({ hostname }) => hostname },
  { title: "协议", className: "w-24", show: ({ protocol }) => protocol },
  { title: "路由", className: "w-22", show: ({ route }) => <RouteBadge route={route} /> },
  {
    title: "状态",
    className: "w-34",
    // The code is added once there is one: "pending" alone, then "completed · 200".
    show: ({ status, statusCode }) => (
      <span className={STATUS_COLORS[status]}>{statusCode === null ? status : `${status} · ${statusCode}`}</span>
    ),
  },
  { title: "耗时", className: "w-25 text-right", show: ({ durationMs: ms }) => (ms === null ? "—" : `${ms} ms`) },
  {
    title: "流量",
    className: "w-26 text-right",
    // Both directions together; the details show them apart.
    show: (entry) => formatByteSize(entry.sentBytes + entry.receivedBytes),
  },
];

/** The requests and tunnels of the stores' proxies. */
export function ProxyTrafficTab() {
  const { entries, clear } = useLogFeed(FEED);
  const [search, setSearch] = useState("");
  const [filter, setFilter] = useState<RouteFilter>("all");
  // Undefined while nothing is selected. The check below sets state during the render, which is
  // allowed because it settles at once: it fires only when a selection is there without entries or
  // entries without a selection, and the new value ends that mismatch. Without its condition the
  // render would repeat endlessly.
  const [selectedId, setSelectedId] = useState<string>();
  // The first entry to come is selected, and an emptied list has no selection.
  if ((selectedId === undefined) !== (entries.length === 0)) setSelectedId(entries[0]?.id);
  // Undefined also when the selected entry has dropped off the end of the limited list while
  // others remain. The pane then shows its hint until another row is clicked.
  const selected = entries.find(({ id }) => id === selectedId);
  const domain = search.trim().toLowerCase();
  // An entry must pass both the chosen button and the search. The counters leave the search out.
  const shown = entries.filter((entry) => passes(entry, filter) && entry.hostname.includes(domain));
  return (
    <div className="flex h-full">
      <div className="flex min-w-0 flex-1 flex-col">
        <dl className="grid grid-cols-4 px-6 pt-4">
          {COUNTERS.map(([counted, title]) => (
            <div key={counted}>
              <dt className="text-muted-foreground text-xs">{title}</dt>
              <dd className="font-semibold text-xl">{entries.filter((entry) => passes(entry, counted)).length}</dd>
            </div>
          ))}
        </dl>
        <LogToolbar placeholder="筛选域名" search={search} onSearch={setSearch}>
          <ChoiceButtons labels={FILTERS} chosen={filter} onChoose={setFilter} />
          <IconButton label="Clear local view" onClick={clear}>
            <TrashIcon size={16} />
          </IconButton>
        </LogToolbar>
        <LogTable columns={COLUMNS} entries={shown} selectedId={selectedId} onSelect={setSelectedId} />
      </div>
      <aside className="wrap-anywhere w-68 shrink-0 overflow-y-auto border-border border-l p-4">
        {selected ? (
          <TrafficDetails entry={selected} />
        ) : (
          <p className="text-muted-foreground">选择一条流量记录查看路由决策和传输详情。</p>
        )}
      </aside>
    </div>
  );
}

/**
 * A filter names either a route or a status, so the groups overlap: a failed entry with the route
 * PROXY passes "all", "PROXY" and "failed". The counters for the single groups therefore needn't
 * add up to the total.
 */
function passes({ route, status }: TrafficLogEntry, filter: RouteFilter): boolean {
  return filter === "all" || filter === route || filter === status;
}

/**
 * The status code and the error have a row only when there is one. An entry without a rule id
 * shows the default proxy as its rule.
 */
function TrafficDetails({ entry }: { entry: TrafficLogEntry }) {
  return (
    <>
      <h2 className="font-semibold text-base">{entry.hostname}</h2>
      <p className="text-muted-foreground">{`${entry.protocol} · ${entry.port}`}</p>
      <dl className="mt-4 space-y-3">
        <Detail label="路由结果">
          <RouteBadge route={entry.route} />
        </Detail>
        <Detail label="命中规则">{entry.ruleId ?? "默认代理"}</Detail>
        <Detail label="状态">
          <span className={STATUS_COLORS[entry.status]}>{entry.status}</span>
        </Detail>
        {entry.statusCode !== null && <Detail label="HTTP 状态码">{entry.statusCode}</Detail>}
        <Detail label="上行 / 下行">{`${formatByteSize(entry.sentBytes)} / ${formatByteSize(entry.receivedBytes)}`}</Detail>
        {entry.error && <Detail label="错误">{entry.error}</Detail>}
      </dl>
    </>
  );
}

/**
 * The `div` keeps a term and its value together, so that the list's spacing falls between the
 * pairs.
 */
function Detail({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div>
      <dt className="mb-0.5 text-muted-foreground text-xs">{label}</dt>
      <dd>{children}</dd>
    </div>
  );
}
