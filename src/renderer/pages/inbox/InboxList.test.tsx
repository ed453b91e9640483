/*
 * Runs the inbox list against a mocked agent: `stored` is the agent's data, listInbox pages
 * through it, and `raise` adds messages and tells the badge store of them. Tests change `stored`
 * between calls to the list, so the order of raise, show and reload is the very thing they check.
 * The last two need no agent: they check time bounds, captions and the wording of times at a fixed
 * moment.
 */
import type { InboxEventRecord } from "@korvane/protocol";
import { act, render, screen, waitForElementToBeRemoved } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { beforeEach, expect, test, vi } from "vitest";
import { bindTranslate } from "../../i18n/i18n.ts";
import { listInbox } from "../../shell/inbox/inboxControl.ts";
import { useInboxBadgeStore } from "../../shell/inbox/useInboxBadgeStore.ts";
import { FIRST_FILTER, type InboxFilter, requestFor, timeCaptionOf } from "./InboxFilter.ts";
import { hasMorePages, InboxList } from "./InboxList.ts";
import { InboxPage } from "./InboxPage.tsx";
import { relativeTimeOf } from "./relativeTimeOf.ts";

vi.mock("../../shell/inbox/inboxControl.ts", () => ({
  listInbox: vi.fn(),
  getInboxUnreadCount: async () => ({ count: 0 }),
}));

const START = Date.parse("2026-03-07");

/** The agent's messages, newest first. */
let stored: InboxEventRecord[];

/**
 * Each message is a millisecond younger than the one before, so a time bound can part old from
 * new. The id is the length so far: in a fresh store the oldest is "0".
 */
function raise(count: number): void {
  for (let index = 0; index < count; index++) {
    const at = new Date(START + stored.length).toISOString();
    const texts = { id: `${stored.length}`, sessionId: "s", title: "", description: "", sessionTitleSnapshot: "" };
    stored.unshift({ ...texts, eventType: "failed", inboxStatus: "unread", createdAt: at, updatedAt: at });
    useInboxBadgeStore.getState().addPending();
  }
}

const idsOf = (list: InboxList) => list.store.getState().items.map(({ id }) => id);

beforeEach(() => {
  stored = [];
  vi.spyOn(console, "error").mockImplementation(() => {});
  vi.mocked(listInbox).mockImplementation(async ({ page = 1, pageSize = 20, createdBefore = Infinity } = {}) => {
    // Inclusive, and applied before paging, so `total` counts only the rows up to the bound.
    const wanted = stored.filter(({ createdAt }) => Date.parse(createdAt) <= createdBefore);
    return { items: wanted.slice((page - 1) * pageSize, page * pageSize), page, pageSize, total: wanted.length };
  });
});

test("an emptied list doesn't say that there is nothing while new messages wait", async () => {
  raise(1);
  render(<InboxPage />);
  await screen.findByRole("listitem");
  act(() => raise(1));
  // Removes the oldest, the only row on show; the newer one still waits behind its button.
  stored.pop();
  act(() => useInboxBadgeStore.getState().notifyMutation());
  await waitForElementToBeRemoved(screen.queryByRole("listitem"));
  expect(screen.queryByText("No messages requiring action")).toBeNull();
  await userEvent.click(screen.getByRole("button", { name: "1 new message" }));
  expect(await screen.findByRole("listitem")).toBeVisible();
});

test("new messages wait for their button, and the pages that they shift repeat nothing and come to an end", async () => {
  const list = new InboxList();
  raise(45);
  await list.show();
  // Without a fixed bound these 25 would push the old rows down by more than a page of 20, and
  // loading on would repeat some. The 45 old ones are now `stored.slice(25)`.
  raise(25);
  while (hasMorePages(list.store.getState())) await list.loadMore();
  expect(idsOf(list)).toEqual(stored.slice(25).map(({ id }) => id));
  await list.takeNewMessages();
  while (hasMorePages(list.store.getState())) await list.loadMore();
  expect(idsOf(list)).toEqual(stored.map(({ id }) => id));
});

// 25 is more than a page of 20, so an unbounded first page would hold nothing but new messages.
test.each([1, 25])(
  "%i messages that come while the reader clears the list don't slide under the next press",
  async (count) => {
    const list = new InboxList();
    raise(2);
    await list.show();
    raise(count);
    // The two old rows lie behind the `count` new ones, so the first splice takes "1", the second
    // "0", and the third finds nothing. The pending count must stay the same throughout.
    for (const rows of [["0"], [], []]) {
      stored.splice(count, 1);
      await list.reload();
      expect([idsOf(list), useInboxBadgeStore.getState().pendingCount]).toEqual([rows, count]);
    }
    await list.takeNewMessages();
    expect(idsOf(list)).toEqual(stored.slice(0, 20).map(({ id }) => id));
  },
);

test.each([45, 145])("after a change far down a list of %i rows, the reader's place is still there", async (count) => {
  const list = new InboxList();
  raise(count);
  await list.show();
  while (hasMorePages(list.store.getState())) await list.loadMore();
  // Second from the end and far past the first page, so a reload that fetched just one page would
  // lose the reader's place.
  stored.splice(-2, 1);
  await list.reload();
  expect(idsOf(list)).toEqual(stored.map(({ id }) => id));
  await list.show({ tab: "all" });
  expect(idsOf(list)).toHaveLength(20);
});

test("an older filter's answer never replaces the newer list", async () => {
  const list = new InboxList();
  raise(2);
  let answerLate = () => {};
  // Only the next call gets this promise, which stays open until answerLate runs; the call after
  // it is answered as usual.
  vi.mocked(listInbox).mockReturnValueOnce(
    new Promise((resolve) => {
      answerLate = () => resolve({ items: [], page: 1, pageSize: 20, total: 0 });
    }),
  );
  const older = list.show({ tab: "all", keyword: "nothing" });
  await list.show({ keyword: "" });
  answerLate();
  await older;
  expect(idsOf(list)).toEqual(["1", "0"]);
});

test("a failed refetch keeps its rows, but another filter's rows don't pass for the answer", async () => {
  const list = new InboxList();
  raise(1);
  await list.show();
  // Holds for all later calls, until beforeEach puts the working answer back.
  vi.mocked(listInbox).mockRejectedValue(new Error("Refused"));
  await list.reload();
  expect(list.store.getState()).toMatchObject({ status: "loaded", items: [{ id: "0" }] });
  await list.show({ tab: "all" });
  expect(list.store.getState().status).toBe("failed");
});

/**
 * Local time, with months counted from 0, so 2 is March.
 */
const NOW = new Date(2026, 2, 7, 15, 0).getTime();
const day = (date: number) => new Date(2026, 2, date).getTime();

// The last seven days start 604,800,000 ms before 15:00, not at a midnight, while a custom start 5
// ms past midnight is taken back to midnight.
test.each<[Partial<InboxFilter>, object, string | undefined]>([
  [{ time: "yesterday" }, { createdAfter: day(6), createdBefore: day(7) - 1 }, "2026.3.6"],
  [{ time: "last7" }, { createdAfter: NOW - 604_800_000 }, "2026.3.1-2026.3.7"],
  [{ time: "custom" }, {}, undefined],
  [{ time: "custom", range: { start: new Date(day(2) + 5), end: null } }, { createdAfter: day(2) }, "2026.3.2-"],
])("the time filter %j has its bounds and its caption", (changes, bounds, caption) => {
  const filter: InboxFilter = { ...FIRST_FILTER, tab: "all", ...changes };
  expect([requestFor(filter, NOW), timeCaptionOf(filter, NOW)]).toEqual([{ scope: "all", ...bounds }, caption]);
});

test("a row's time gets coarser with its age", () => {
  // 5 seconds ahead still counts as now, and 119 seconds are one minute, as they are rounded down.
  // Then come today, yesterday, an earlier day of this year, and last year, which adds the year.
  const times = [NOW + 5_000, NOW - 119_000, day(7), day(7) - 60_000, day(1), new Date(2025, 11, 31).getTime()];
  expect(times.map((time) => relativeTimeOf(time, NOW, bindTranslate("inbox", "en")))).toEqual([
    ...["Just now", "1 min ago", "00:00"],
    ...["Yesterday 23:59", "3/1 00:00", "2025/12/31"],
  ]);
});
