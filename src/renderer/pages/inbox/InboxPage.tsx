/*
 * Puts the inbox together from tabs, a filter bar, the scrolling rows and a bar for the selected
 * ones. Messages, filter and loading status come from the list's store, the unread and pending
 * counts from the badge store, which the list writes as well. Only the selection lives here. Rows
 * and batch bar share one actions object, which gets the means to reload the list and clear the
 * selection. A change of tab clears the selection before the list loads anew, so no id is carried
 * over to the other tab.
 */
import { MagnifyingGlassIcon } from "@phosphor-icons/react/MagnifyingGlass";
import { TrayIcon } from "@phosphor-icons/react/Tray";
import { xor } from "es-toolkit";
import { useCallback, useMemo, useState } from "react";
import { useStore } from "zustand";
import { useTexts, useTranslation } from "../../i18n/useTranslation.ts";
import { useInboxBadgeStore } from "../../shell/inbox/useInboxBadgeStore.ts";
import { FailedState } from "../../shell/states/FailedState.tsx";
import { LoadingState } from "../../shell/states/LoadingState.tsx";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { useCurrentMinute } from "../../ui-kit/date/useCurrentMinute.ts";
import { StatusPanel } from "../../ui-kit/feedback/StatusPanel.tsx";
import { LoadMoreMarker } from "../../ui-kit/navigation/LoadMoreMarker.tsx";
import { Tabs, TabsContent, TabsList, TabsTrigger } from "../../ui-kit/navigation/Tabs.tsx";
import { InboxBatchBar } from "./InboxBatchBar.tsx";
import { displayedOf, type InboxFilter, isNarrowed } from "./InboxFilter.ts";
import { InboxFilterBar, trackFilter } from "./InboxFilterBar.tsx";
import { hasMorePages, type InboxListState } from "./InboxList.ts";
import { InboxMessageRow } from "./InboxMessageRow.tsx";
import { InboxScrollArea } from "./InboxScrollArea.tsx";
import { inboxActions } from "./inboxActions.ts";
import { inboxTexts } from "./inboxTexts.ts";
import { relativeTimeOf } from "./relativeTimeOf.ts";
import { useInboxList } from "./useInboxList.ts";
import { useOneRowPerPress } from "./useOneRowPerPress.ts";

export function InboxPage() {
  const { t } = useTranslation("inbox");
  const list = useInboxList();
  const state = useStore(list.store);
  const { filter, status } = state;
  const unreadCount = useInboxBadgeStore((badge) => badge.unreadCount);
  // Ids, not items: each reload maps the records to new objects, so items kept here would no
  // longer match those on show.
  const [selection, setSelection] = useState<ReadonlySet<string>>(new Set());
  const select = useCallback((ids: string[]) => setSelection(new Set(ids)), []);
  // `xor` drops an id that is there and adds one that isn't: [a, b] with b gives [a], with c gives
  // [a, b, c]. The updater form needs no value from outside, so the memoised rows get the same
  // callback on each draw.
  const toggle = useCallback((id: string) => setSelection((ids) => new Set(xor([...ids], [id]))), []);
  // Kept between draws, because a new object would redraw each memoised row.
  const actions = useMemo(
    () => inboxActions({ t, reload: () => list.reload(), clearSelection: () => select([]) }),
    [t, list, select],
  );
  const keepToOneRow = useOneRowPerPress();
  // The rows' times go on without any news.
  useCurrentMinute();
  // One reading for the filter and for the rows' times, so that both agree within a draw.
  const now = Date.now();
  // After a failure the store may still hold the rows of the filter before. Hiding them leaves the
  // list empty, which brings up the failure and its Retry in `NoRows`.
  const displayed = status === "failed" ? [] : displayedOf(state.items, filter, now);

  function showTab(tab: InboxFilter["tab"]) {
    select([]);
    // Needs no catch: `reload` turns a failed request into a status.
    void list.show({ tab });
    trackFilter("tab", tab);
  }

  // Any tab value but "all" becomes "needs_action", which narrows the string to the filter's type.
  // A click in the tab list also clears the selection when the tab is already open. The key on the
  // content mounts a new scroll area for each tab, so it starts at the top. The key on the marker
  // gives each loaded page a fresh marker, which can be reached again.
  return (
    <Tabs value={filter.tab} onValueChange={(tab) => showTab(tab === "all" ? tab : "needs_action")} className="h-full">
      <header className="page-x flex flex-wrap items-center gap-x-5 gap-y-2 border-border border-b py-4">
        <h1 className="font-semibold text-xl">{t("title")}</h1>
        <TabsList className="w-auto *:flex-none" onClick={() => select([])}>
          <TabsTrigger value="needs_action">
            {t("tabNeedsAction")}
            {unreadCount > 0 && (
              <span className="ml-1.5 text-primary text-xs">{unreadCount > 99 ? "99+" : unreadCount}</span>
            )}
          </TabsTrigger>
          <TabsTrigger value="all">{t("tabAll")}</TabsTrigger>
        </TabsList>
        <Button variant="outline" className="ml-auto" onClick={() => actions.clearUnread()}>
          {t("clearUnread")}
        </Button>
      </header>
      <TabsContent key={filter.tab} value={filter.tab} className="m-0 flex min-h-0 flex-1 flex-col p-0">
        {filter.tab === "all" && <InboxFilterBar filter={filter} onChange={(changes) => list.show(changes)} />}
        <InboxScrollArea takeNewMessages={() => list.takeNewMessages()}>
          {displayed.length === 0 && <NoRows state={state} onRetry={() => list.show()} />}
          <ul aria-label={t("title")} data-slot="inbox-list" onClickCapture={keepToOneRow}>
            {displayed.map((item) => (
              <InboxMessageRow
                key={item.id}
                item={item}
                time={relativeTimeOf(item.createdAt, now, t)}
                keyword={filter.tab === "all" ? filter.keyword.trim() : ""}
                selection={selection.size === 0 ? "none" : selection.has(item.id) ? "selected" : "unselected"}
                onToggle={toggle}
                actions={actions}
              />
            ))}
          </ul>
          {hasMorePages(state) && <LoadMoreMarker key={state.lastPage} onReach={() => list.loadMore()} />}
          {status === "loadingMore" && <LoadingState className="h-12 py-0" />}
        </InboxScrollArea>
        {selection.size > 0 && (
          <InboxBatchBar displayed={displayed} selection={selection} onSelect={select} actions={actions} />
        )}
      </TabsContent>
    </Tabs>
  );
}

function NoRows({ state, onRetry }: { state: InboxListState; onRetry(): void }) {
  const { t } = useTranslation("inbox");
  const more = useTexts(inboxTexts);
  const hasNewMessages = useInboxBadgeStore(({ pendingCount }) => pendingCount > 0);
  // Failure is asked first, since the next line takes every status but "loaded" for loading.
  if (state.status === "failed") return <FailedState className="h-full" title={more("loadFailed")} onRetry={onRetry} />;
  // This includes "loadingMore": the loaded rows may all be filtered out while a later page still
  // holds a match, so it is too early to say that there is nothing.
  if (state.status !== "loaded") return <LoadingState className="h-full" />;
  // The button that shows them says so.
  if (hasNewMessages) return null;
  if (!isNarrowed(state.filter))
    return <StatusPanel className="h-full" icon={<TrayIcon />} title={t("emptyNoMessages")} />;
  const texts = { title: t("emptyNoResults"), description: t("emptyNoResultsHint") };
  return <StatusPanel className="h-full" icon={<MagnifyingGlassIcon />} {...texts} />;
}
