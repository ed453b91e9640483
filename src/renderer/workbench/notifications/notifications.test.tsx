/*
 * Runs the bell, its panel and the polling together against a scripted service, under fake timers.
 * A helper signs in, renders them and answers requests from an array of messages, which a test can
 * extend to let news arrive; the answer to a single path can be replaced. The tests click, let
 * time pass and compare the badge, the titles and the requests sent. Links and ages are checked at
 * the end without rendering.
 */
import { QueryClientProvider } from "@tanstack/react-query";
import { act, fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { queryClient } from "../../shell/operations/queryClient.ts";
import { ACME, BETA, beSignedIn, CONSOLE, pass, scriptPage } from "../../shell/scriptedPage.fixture.tsx";
import { useAppStateStore } from "../../shell/state/useAppStateStore.ts";
import { formatNotificationTime } from "./formatNotificationTime.ts";
import { NotificationButton } from "./NotificationButton.tsx";
import { NotificationsBootstrap } from "./NotificationsBootstrap.ts";
import { classifyNotificationLink } from "./openNotificationLink.ts";

/**
 * Tests let this much time pass to reach the next poll.
 */
const POLL_MS = 30_000;

/**
 * The slash in the id puts the encoding of the path to the test. The empty date can't be parsed,
 * so these rows are "Just now".
 */
const message = (seq: number, fields: object = {}) => ({
  id: `n/${seq}`,
  seq,
  message_type: "system",
  title: `News ${seq}`,
  summary: "",
  is_read: false,
  created_at: "",
  ...fields,
});
/**
 * In the order on screen, so that comparing the titles checks the sorting as well.
 */
const titles = () => screen.queryAllByText(/^News /).map(({ textContent }) => textContent);
/**
 * Undefined while no badge is drawn, which is how a test tells that there is no count.
 */
const badge = () => document.querySelector("[data-slot=count]")?.textContent;

async function click(name: string | RegExp): Promise<void> {
  fireEvent.click(screen.getByRole("button", { name }));
  // Gives the answers and renders that the click has started time to arrive before the next
  // assertion.
  await pass(100);
}

/** A service with these messages, oldest first. `answers` replaces the answer to a path's end. */
async function showBell(
  messages: ReturnType<typeof message>[],
  answers: Record<string, () => Response | Promise<Response>> = {},
) {
  const page = scriptPage();
  vi.useFakeTimers();
  page.fetch.mockImplementation(async (address) => {
    const { pathname, searchParams } = new URL(address);
    const path = pathname.replace("/notification/api/notifications/", "");
    // Looked up at each request, so a test can add or delete an answer after the bell is on
    // screen.
    if (answers[path]) return answers[path]();
    if (path === "messages") {
      // Without before_seq the limit is Infinity and nothing is left out. The filter makes a copy,
      // so reversing it leaves the shared array oldest first.
      const older = messages.filter(({ seq }) => seq < Number(searchParams.get("before_seq") ?? Infinity)).reverse();
      // nextBeforeSeq is left out on purpose of the fallback in the page schema: of 60 messages
      // the first page ends at seq 41, which becomes the next limit.
      return Response.json({ items: older.slice(0, 20), hasMore: older.length > 20 });
    }
    const fresh = messages.filter(({ seq }) => seq > Number(searchParams.get("since_seq")));
    const events = fresh.slice(0, 50).map((data) => ({ type: "new_message", seq: data.seq, data }));
    const unreadCount = messages.filter(({ is_read }) => !is_read).length;
    return Response.json({ events, latestSeq: events.at(-1)?.seq ?? 0, hasMore: fresh.length > 50, unreadCount });
  });
  useAppStateStore.getState().completeBootstrap();
  beSignedIn(ACME);
  render(
    <QueryClientProvider client={queryClient}>
      <NotificationsBootstrap />
      <NotificationButton collapsed={false} />
    </QueryClientProvider>,
  );
  await pass(100);
  const callsTo = (end: string) => page.fetch.mock.calls.filter(([url]) => new URL(url).pathname.endsWith(end));
  return { ...page, answers, callsTo };
}

const refuse = () => new Response(null, { status: 503 });

test("events are read page by page and acknowledged, and unread ones are found behind pages of read ones", async () => {
  const { callsTo, answers } = await showBell(
    Array.from({ length: 60 }, (_, seq) => message(seq + 1, { is_read: seq > 0 })),
  );
  // The 60 events come as pages of 50 and 10, and each page is acknowledged by a request of its
  // own.
  expect(callsTo("/ack").map(([, { body }]) => JSON.parse(String(body)).seqs.length)).toEqual([50, 10]);
  await click(/Open notifications/);
  // The one unread message is the oldest and so on the third page of 20. The panel has to pass two
  // pages with nothing to show.
  for (let page = 0; page < 3; page++) await pass(100);
  expect([badge(), titles()]).toEqual(["1", ["News 1"]]);

  // The answer claims that there is more but stays at seq 60. Two event requests at the start and
  // one now make 3, which shows that reading stops instead of going round.
  const events = [{ type: "read_state_changed", seq: 60, data: { message_ids: [], read_by_device: "d" } }];
  answers.events = () => Response.json({ events, latestSeq: 60, hasMore: true, unreadCount: 150 });
  await pass(POLL_MS);
  expect([badge(), callsTo("/events").length]).toEqual(["99+", 3]);
});

test("news go into a list that nobody reads, and are only announced to somebody who has scrolled", async () => {
  const messages = [message(1)];
  await showBell(messages);
  await click(/Open notifications/);
  // The service reads this same array, so the message arrives with the next poll.
  messages.push(message(2));
  await pass(POLL_MS);
  expect(titles()).toEqual(["News 2", "News 1"]);

  // At 40 px the list counts as scrolled, so the two messages below raise the number on the pill
  // and the list keeps its 2 rows.
  fireEvent.scroll(document.querySelector("[data-slot=notification-list]") as Element, { target: { scrollTop: 40 } });
  messages.push(message(3), message(4));
  await pass(POLL_MS);
  expect(titles()).toHaveLength(2);
  await click("2 new notifications");
  expect([titles().length, screen.queryByText(/new notification/)]).toEqual([4, null]);
});

test("whoever looks at the list while writing goes on writing, and marks nothing as read", async () => {
  await showBell([message(1)]);
  render(<textarea />);
  const field = screen.getByRole("textbox");
  // The second round opens a panel whose messages are already loaded, and focus must stay in the
  // field then too.
  for (let look = 0; look < 2; look++) {
    field.focus();
    // A detail of 1 stands for a click with the pointer, while a click from the keyboard has 0.
    fireEvent.click(screen.getByRole("button", { name: /Open notifications/ }), { detail: 1 });
    await pass(100);
    expect([titles(), document.activeElement]).toEqual([["News 1"], field]);
    // Focus has stayed in the field, so the key is pressed there. It closes the panel, and the
    // next round's click opens it again.
    fireEvent.keyDown(field, { key: "Escape" });
    await pass(100);
  }
});

test("a refused mark takes back only itself, and nothing in another company", async () => {
  const { answers, callsTo } = await showBell([message(1), message(2), message(3)]);
  await click(/Open notifications/);
  // Kept unanswered, so that the second mark is made while the first is still undecided.
  const first = Promise.withResolvers<Response>();
  answers["n%2F1/read"] = () => first.promise;
  await click("Mark News 1 as read");
  await click("Mark News 2 as read");
  expect([badge(), titles()]).toEqual(["1", ["News 3"]]);
  first.resolve(refuse());
  await pass(100);
  // News 1 comes back and the count goes from 1 to 2, while the mark on News 2 stands.
  expect([badge(), titles()]).toEqual(["2", ["News 3", "News 1"]]);

  const all = Promise.withResolvers<Response>();
  answers["read-all"] = () => all.promise;
  await click("Mark all as read");
  expect(JSON.parse(String(callsTo("/read-all")[0]?.[1].body))).toMatchObject({ until_seq: 3 });
  // With events refused, no poll can give the next company a count, so a badge could come only
  // from the late undo.
  answers.events = refuse;
  act(() => beSignedIn(BETA));
  all.resolve(refuse());
  await pass(100);
  expect(badge()).toBeUndefined();
});

test("while no events can be read, all that is listed can still be marked as read", async () => {
  // Without events the count stays 0 and no seq is known from them, so the 2 below must come from
  // the listed rows.
  const { callsTo } = await showBell([message(1), message(2)], { events: refuse });
  await click(/Open notifications/);
  await click("Mark all as read");
  expect(titles()).toEqual([]);
  expect(JSON.parse(String(callsTo("/read-all")[0]?.[1].body))).toMatchObject({ until_seq: 2 });
});

test("a list that can't be loaded says so and offers Retry; a refused mark and a link that leads nowhere are told", async () => {
  const { answers, toasts } = await showBell([message(1, { action_url: "javascript:alert(1)" })]);
  // Refused only from here on, so it is the fetch made on opening the panel that fails.
  answers.messages = refuse;
  await click(/Open notifications/);
  expect(screen.getByRole("alert")).toHaveTextContent("Unable to load notifications");
  expect(screen.queryByText("No new notifications")).toBeNull();
  delete answers.messages;
  await click("Retry");
  answers["read-all"] = refuse;
  await click("Mark all as read");
  // The refused mark has brought the row back, so its link can still be clicked.
  await click("News 1");
  expect(toasts).toEqual(["Unable to mark the notifications as read", "Unable to open this link"]);
});

// A bare path and an address under CONSOLE both lead to the web admin, the latter cut down to
// path, query and hash. Two leading slashes look like a path but name another host, so that link
// is invalid.
test.each([
  ["/app/my-apps", { kind: "web-admin", targetPath: "/app/my-apps" }],
  [`${CONSOLE}/erp?a=1#b`, { kind: "web-admin", targetPath: "/erp?a=1#b" }],
  ["app://workspace/inbox", { kind: "internal-link", href: "app://workspace/inbox" }],
  ["https://example.com/fees", { kind: "external", url: "https://example.com/fees" }],
  ["//example.com/fees", { kind: "invalid" }],
  ["file:///etc/passwd", { kind: "invalid" }],
])("the link %s", (url, link) => {
  expect(classifyNotificationLink(url, CONSOLE)).toEqual(link);
});

test("an age is told in its largest whole unit", () => {
  // The messages date from the epoch, so each number is both the clock and the age. 59,999 ms is
  // just short of a minute, and 25 hours lose their remainder and become 1 day.
  const ages = [-5000, 59_999, 60_000, 2 * 3_600_000, 25 * 3_600_000];
  const labels = ages.map((age) => formatNotificationTime("1970-01-01T00:00:00Z", age));
  expect(labels).toEqual(["Just now", "Just now", "1 minute ago", "2 hours ago", "1 day ago"]);
  // "soon" parses to NaN, and no comparison with NaN is true, so no unit matches.
  expect(formatNotificationTime("soon", 0)).toBe("Just now");
});
