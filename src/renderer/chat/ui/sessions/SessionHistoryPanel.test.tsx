/*
 * Tests the session history from its paging and search to renaming, archiving and deleting. Most
 * tests draw the whole panel on a fake agent that keeps its sessions in memory and really changes
 * them, so a new listing shows the effect of an action. A fake observer decides when the end of a
 * list is in view, and helpers work the row menus as a user would.
 */
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { act, fireEvent, render, screen, waitFor, within } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { beforeEach, expect, test, vi } from "vitest";
import { configureTelemetrySinks } from "../../../telemetry/trackTelemetryEvent.ts";
import { ChatProvider } from "../../runtime/ChatProvider.tsx";
import type { ChatTransport, SessionListParams } from "../../runtime/transport/ChatTransport.ts";
import type { SessionListItem } from "../../runtime/transport/normalizeListings.ts";
import { SessionHistoryItem } from "./SessionHistoryItem.tsx";
import { SessionHistoryPanel } from "./SessionHistoryPanel.tsx";
import type { SessionActions } from "./useSessionActions.ts";

/**
 * Small enough for a handful of sessions to need several pages.
 */
const PAGE_SIZE = 3;

/** As jsdom has no layout: the end of a list is in view while the list has at most that many rows. */
let rowsInView = Number.POSITIVE_INFINITY;
/**
 * Reports the end as in view, by way of the observer that last began to observe; without one it
 * does nothing.
 */
let scrollToEnd = () => {};
beforeEach(() => {
  rowsInView = Number.POSITIVE_INFINITY;
  // Stands in for IntersectionObserver and is set anew before each test, along with the row limit,
  // so that no test inherits another's.
  class EndObserver {
    constructor(private readonly report: (entries: { isIntersecting: boolean }[]) => void) {}
    observe() {
      scrollToEnd = () => void this.report([{ isIntersecting: true }]);
      // Reports a moment later, as a browser does, and not from within observe(). The rows are
      // counted at that time.
      queueMicrotask(() => this.report([{ isIntersecting: shownTitles().length <= rowsInView }]));
    }
    disconnect() {
      scrollToEnd = () => {};
    }
  }
  vi.stubGlobal("IntersectionObserver", EndObserver);
});

/** Titles that begin with "Old" are archived. */
function showSessions(...titles: string[]) {
  // One time for all of them, so that no session differs from another by its date.
  const updatedAt = new Date().toISOString();
  let sessions = titles.map(
    (title): SessionListItem => ({
      sessionId: title,
      title,
      status: "completed",
      archived: title.startsWith("Old"),
      updatedAt,
    }),
  );
  // Makes new objects instead of changing the old ones, so lists that were already handed out stay
  // as they were.
  const change = (sessionId: string, fields: Partial<SessionListItem>) => {
    sessions = sessions.map((session) => (session.sessionId === sessionId ? { ...session, ...fields } : session));
  };
  const agent = {
    getSessionList: vi.fn(async ({ keyword = "", archived, cursor = "0" }: SessionListParams = {}) => {
      // Without a value for archived, each session matches on that point.
      const found = sessions.filter(
        (each) => each.title.includes(keyword) && (archived ?? each.archived) === each.archived,
      );
      // The cursor is the index of the next page's first row. With 7 matches, cursor "3" gives
      // rows 3 to 5, and since 6 < 7 there is more, from "6" on.
      const end = Number(cursor) + PAGE_SIZE;
      return { sessions: found.slice(Number(cursor), end), hasMore: end < found.length, nextCursor: String(end) };
    }),
    updateSessionTitle: vi.fn(async (sessionId: string, title: string) => change(sessionId, { title })),
    archiveSession: async (sessionId: string) => change(sessionId, { archived: true }),
    unarchiveSession: async (sessionId: string) => change(sessionId, { archived: false }),
    deleteSession: vi.fn(async (id: string) => {
      sessions = sessions.filter(({ sessionId }) => sessionId !== id);
    }),
  };
  const host = { onNewSession: vi.fn(), onSelectSession: vi.fn(), onRenameSession: vi.fn(), onDeleteSession: vi.fn() };
  const tracked = vi.fn();
  configureTelemetrySinks({ sink: tracked });
  render(
    <QueryClientProvider client={new QueryClient()}>
      <ChatProvider transport={agent as Partial<ChatTransport> as ChatTransport} revealLocalFile={() => {}}>
        <SessionHistoryPanel visible currentSessionId={null} {...host} />
      </ChatProvider>
    </QueryClientProvider>,
  );
  return { agent, host, tracked };
}

/**
 * The first button in a row carries the session's full title.
 */
const shownTitles = () => screen.queryAllByRole("listitem").map((row) => row.querySelector("button")?.title);

async function choose(title: string, item: string) {
  // The title is on the row's main button, whose parent is the row itself. Searching within it
  // keeps the options buttons of other rows out.
  const row = (await screen.findByTitle(title)).parentElement as HTMLElement;
  await userEvent.click(within(row).getByRole("button", { name: "Session options" }));
  await userEvent.click(await screen.findByRole("menuitem", { name: item }));
}

async function beginRenaming(title: string) {
  await choose(title, "Rename");
  const field = screen.getByRole("textbox", { name: "Rename" });
  // Typing goes to whatever has the focus, so the field must have it before a test goes on.
  await waitFor(() => expect(field).toHaveFocus());
  return field;
}

test("pages come until the list fills its area, and then as its end comes near; archived ones once unfolded", async () => {
  // After the first page, 3 rows are within the limit of 4, so a second one is asked for; with 6
  // rows the end is out of view and the loading stops.
  rowsInView = 4;
  const { agent } = showSessions("Old 1", "Old 2", "Old 3", "Old 4", "A", "B", "C", "D", "E", "F", "G");
  const cursors = (archived: boolean) =>
    agent.getSessionList.mock.calls.flatMap(([params]) => (params?.archived === archived ? [params.cursor] : []));
  await screen.findByTitle("F");
  expect([shownTitles(), cursors(false), cursors(true)]).toEqual([[..."ABCDEF"], [undefined, "3"], [undefined]]);
  // Brings the third page, which holds just G. The archived group is still folded and stays at its
  // first page.
  act(() => scrollToEnd());
  await screen.findByTitle("G");
  expect(cursors(true)).toEqual([undefined]);

  // From here on the end is in view at any length, so unfolding is enough to fetch the page with
  // the fourth archived session.
  rowsInView = Number.POSITIVE_INFINITY;
  await userEvent.click(screen.getByRole("button", { name: "Archived", expanded: false }));
  await screen.findByTitle("Old 4");
  expect(cursors(true)).toEqual([undefined, "3"]);
});

test("a search asks once the typing pauses, goes through all its pages, and leaves out what is archived", async () => {
  const { agent, tracked } = showSessions("Old lamp", "Hose", "1 lamp", "2 lamp", "3 lamp", "4 lamp");
  await screen.findByTitle("4 lamp");
  // Forgets the calls of the first listing, so that those checked below belong to the search.
  agent.getSessionList.mockClear();
  // Three changes without a pause; the exact list of calls below shows that "l" and "la" were
  // never asked for.
  for (const value of ["l", "la", "lamp"]) fireEvent.change(screen.getByRole("textbox"), { target: { value } });

  await waitFor(() => expect(shownTitles()).toEqual(["1 lamp", "2 lamp", "3 lamp", "4 lamp"]), { timeout: 10_000 });
  const search = { keyword: "lamp", archived: false };
  expect(agent.getSessionList.mock.calls).toEqual([[search], [{ ...search, cursor: "3" }]]);
  // Two pages were fetched, yet the search is reported once.
  expect(tracked.mock.calls).toMatchObject([[{ name: "chat_search_submitted", properties: { has_result: true } }]]);
});

test("a new title is sent once it is whole and short enough, and the host hears of it only when it was taken", async () => {
  const { agent, host } = showSessions("Lamps");
  const field = await beginRenaming("Lamps");
  // One character over the limit: Enter leaves the field open and explains why.
  await userEvent.paste("x".repeat(101));
  await userEvent.keyboard("{Enter}");
  expect(field).toHaveAccessibleDescription("Exceeds 100 character limit");
  fireEvent.change(field, { target: { value: " deng " } });
  // While an input method is composing, Enter belongs to it and must not send the title. Escape
  // then gives up the renaming.
  fireEvent.keyDown(field, { key: "Enter", isComposing: true });
  await userEvent.keyboard("{Escape}");
  expect(screen.getByTitle("Lamps").closest("li")).toHaveFocus();

  // Refuses a single time, so the attempt after it reaches the fake agent.
  agent.updateSessionTitle.mockRejectedValueOnce(new Error("refused"));
  await beginRenaming("Lamps");
  await userEvent.keyboard("Refused{Enter}");
  await screen.findByText("Could not rename the session.");
  await beginRenaming("Lamps");
  // What is typed on opens nothing.
  await userEvent.keyboard(" 灯 {Enter} now");
  // The spaces around the title are gone. The rest of the typing, with its space, fell on the
  // focused row and not on its button.
  await waitFor(() => expect(host.onRenameSession).toHaveBeenCalledExactlyOnceWith("Lamps", "灯"));
  // The refused title and the accepted one; the one that was too long and the one given up were
  // never sent.
  expect(agent.updateSessionTitle).toHaveBeenCalledTimes(2);
  expect(host.onSelectSession).not.toHaveBeenCalled();
});

test("a name that the agent finds while somebody types one replaces nothing", async () => {
  // This test draws a single row without the panel, so that it can change the title from outside
  // at a chosen moment.
  const rename = vi.fn();
  const named = (title: string) => (
    <SessionHistoryItem
      session={{ sessionId: "s", title, status: "completed", archived: false, updatedAt: new Date().toISOString() }}
      isActive
      actions={{ rename } as Partial<SessionActions> as SessionActions}
    />
  );
  const { rerender } = render(named("Ship the orders"));
  await beginRenaming("Ship the orders");
  // Comes before the first letter: what is typed must still replace the whole old title.
  rerender(named("Orders"));
  await userEvent.keyboard("Tuesday");
  // Comes in the middle of the typing, which must go on where it was.
  rerender(named("Orders of today"));
  await userEvent.keyboard(" noon{Enter}");
  expect(rename).toHaveBeenCalledExactlyOnceWith("s", "Tuesday noon");
});

test("archiving opens nothing, and deleting asks first", async () => {
  const { agent, host, tracked } = showSessions("Lamps", "Hoses");
  await choose("Lamps", "Archive");
  await userEvent.click(await screen.findByRole("button", { name: "Archived", expanded: false }));
  await choose("Lamps", "Unarchive");
  // With its last session unarchived, the archived group disappears, heading included.
  await waitFor(() => expect(screen.queryByText("Archived")).toBeNull());

  await choose("Hoses", "Delete");
  expect(await screen.findByText(/want to delete "Hoses"/)).toBeVisible();
  expect(screen.getByText(/^Its files are deleted, too/)).toBeVisible();
  // Choosing the menu item alone deletes nothing; the button in the dialog does.
  expect(agent.deleteSession).not.toHaveBeenCalled();
  await userEvent.click(screen.getByRole("button", { name: "Delete" }));
  await waitFor(() => expect(host.onDeleteSession).toHaveBeenCalledExactlyOnceWith("Hoses"));
  expect([shownTitles(), host.onSelectSession.mock.calls]).toEqual([["Lamps"], []]);
  // Archiving and deleting are reported, in this order; unarchiving adds no event.
  expect(tracked.mock.calls.map(([{ name }]) => name)).toEqual(["chat_session_archived", "chat_session_deleted"]);
});
