import { range, uniqBy } from "es-toolkit";
import { createStore } from "zustand";
import { logAgentFailure } from "../../chat/runtime/transport/logAgentFailure.ts";
import { getInboxUnreadCount, listInbox } from "../../shell/inbox/inboxControl.ts";
import { useInboxBadgeStore } from "../../shell/inbox/useInboxBadgeStore.ts";
import { FIRST_FILTER, type InboxFilter, requestFor } from "./InboxFilter.ts";
import { type InboxListItem, toInboxListItem } from "./InboxListItem.ts";

const PAGE_SIZE = 20;
const LARGEST_PAGE = 100;

export interface InboxListState {
  filter: InboxFilter;
  /** Until the agent has answered for this filter, `items` are those of the one before. */
  status: "loading" | "loadingMore" | "loaded" | "failed";
  items: InboxListItem[];
  lastPage: number;
  total: number;
}

export const hasMorePages = ({ status, lastPage, total }: InboxListState) =>
  (status === "loaded" || status === "loadingMore") && lastPage * PAGE_SIZE < total;

/** The messages that are loaded for a filter. The newest reload outdates every answer asked for before it. */
export class InboxList {
  readonly store = createStore<InboxListState>(() => ({
    filter: FIRST_FILTER,
    status: "loading" as const,
    items: [],
    lastPage: 1,
    total: 0,
  }));
  #generation = 0;
  /**
   * When the newest message on show was raised. Later ones wait for their button: whoever clears one row after the other
   * would else press "Ignore" on a question that has just come, which stops its session. While this is unset, none waits.
   */
  #newestAt: number | undefined;

  /** Also for the first load and for Retry. */
  show(changes: Partial<InboxFilter> = {}): Promise<void> {
    this.store.setState(({ filter }) => ({ filter: { ...filter, ...changes }, status: "loading" }));
    useInboxBadgeStore.getState().clearPending();
    this.#newestAt = undefined;
    return this.reload(1);
  }

  /** Reads as many pages as there are, so that nobody who has scrolled far down is thrown back. */
  async reload(pages = this.store.getState().lastPage): Promise<void> {
    this.#generation++;
    const isCurrent = this.#lease();
    try {
      const [page, { total }, { count }] = await Promise.all([
        this.#readAgain(pages),
        this.#read(1, 1),
        getInboxUnreadCount(),
      ]);
      if (!isCurrent()) return;
      const keepsStill = total > 0 && this.store.getState().filter.tab === "needs_action";
      this.#newestAt = keepsStill ? (this.#newestAt ?? page.items[0]?.createdAt) : undefined;
      this.store.setState({ ...page, status: "loaded" });
      useInboxBadgeStore.setState({ unreadCount: count, pendingCount: Math.max(total - page.total, 0) });
    } catch (error) {
      logAgentFailure("Failed to load inbox data", error);
      if (!isCurrent()) return;
      // Rows that were right a moment ago stay. Another filter's rows, or none, would pass for the answer.
      const { status, items } = this.store.getState();
      const hasRows = status !== "loading" && items.length > 0;
      this.store.setState({ status: hasRows && status !== "failed" ? "loaded" : "failed" });
    }
  }

  async loadMore(): Promise<void> {
    const before = this.store.getState();
    if (before.status !== "loaded" || !hasMorePages(before)) return;
    const isCurrent = this.#lease();
    const lastPage = before.lastPage + 1;
    this.store.setState({ status: "loadingMore" });
    try {
      const { items, total } = await this.#read(lastPage, PAGE_SIZE, this.#newestAt);
      // New messages have pushed the older ones onto later pages.
      if (isCurrent() && this.store.getState().lastPage === before.lastPage) {
        this.store.setState((state) => ({ items: distinct([...state.items, ...items]), lastPage, total }));
      }
    } catch (error) {
      logAgentFailure("Failed to load more inbox", error);
    }
    if (isCurrent()) this.store.setState({ status: "loaded" });
  }

  /** Shows the messages that have arrived meanwhile, too. */
  takeNewMessages(): Promise<void> {
    this.#newestAt = undefined;
    return this.reload();
  }

  /** What is still under way no longer counts: the badge may be another company's by then. */
  close(): void {
    this.#generation++;
  }

  async #readAgain(pages: number) {
    const pageSize = Math.min(pages * PAGE_SIZE, LARGEST_PAGE);
    const parts = Math.ceil((pages * PAGE_SIZE) / pageSize);
    const [first, ...others] = await Promise.all([
      this.#read(1, pageSize, this.#newestAt),
      ...range(2, parts + 1).map((page) => this.#read(page, pageSize, this.#newestAt)),
    ]);
    const items = distinct([first, ...others].flatMap((part) => part.items));
    return { items, total: first.total, lastPage: (parts * pageSize) / PAGE_SIZE };
  }

  async #read(page: number, pageSize: number, createdBefore?: number) {
    const { items, total } = await listInbox({
      ...requestFor(this.store.getState().filter, Date.now()),
      ...(createdBefore && { createdBefore }),
      page,
      pageSize,
    });
    return { items: items.map(toInboxListItem), total };
  }

  #lease(): () => boolean {
    const generation = this.#generation;
    return () => generation === this.#generation;
  }
}

const distinct = (items: InboxListItem[]) => uniqBy(items, ({ id }) => id);
