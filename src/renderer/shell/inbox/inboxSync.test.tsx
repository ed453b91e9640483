/*
 * Tests the path from the agent's inbox events to the badge, the notifications and the opened
 * chat, and the reporting of the focused session. A scripted page stands in for the bridges: tests
 * emit events, let fake time pass, and then look at the recorded bridge calls and the stores. Sync
 * tests begin with no context, so a mirror exists only once `onContextChanged` has been emitted.
 */
import { render } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { useAgentPauses } from "../../files/useAgentPauses.ts";
import { ACME, BETA, pass, scriptPage } from "../scriptedPage.fixture.tsx";
import { useShellSlots } from "../slots/shellSlots.ts";
import { useAppStateStore } from "../state/useAppStateStore.ts";
import { buildInboxNotificationMessages } from "./buildInboxNotificationMessages.ts";
import { FocusedSessionReporter } from "./FocusedSessionReporter.tsx";
import { startInboxNotificationSync } from "./startInboxNotificationSync.ts";
import { useInboxBadgeStore } from "./useInboxBadgeStore.ts";

const CONTEXT = { ...ACME, revision: 1 };
const TIME = "2025-06-02T08:00:00Z";
const MESSAGE = {
  id: "n1",
  sessionId: "s1",
  title: "Done",
  description: "",
  sessionTitleSnapshot: "",
  eventType: "completed",
  inboxStatus: "unread",
  createdAt: TIME,
  updatedAt: TIME,
} as const;

const badge = () => useInboxBadgeStore.getState().unreadCount;

/**
 * Starts the sync for ACME with bridges that succeed. `count` supplies the unread count and may
 * return a promise, which lets a test decide when an answer arrives.
 */
function startSync() {
  const page = scriptPage();
  vi.useFakeTimers();
  const count = vi.fn<() => unknown>(() => 1);
  page.bridge("sync").mockResolvedValue(undefined);
  page.bridge("peekOpenTarget").mockResolvedValue(null);
  // Actions other than the count get the same page of one message; that also serves
  // `openBySession`, whose answer isn't checked.
  page.bridge("control").mockImplementation(async ({ action }) => ({
    ok: true,
    data: action === "getUnreadCount" ? { count: await count() } : { items: [MESSAGE], page: 1, pageSize: 1, total: 1 },
  }));
  // Starting returns the stop function, which is registered here to run when the test ends.
  onTestFinished(startInboxNotificationSync(ACME));
  return { ...page, count };
}

test("a message from before the first context is announced once, at the third try", async () => {
  const page = startSync();
  page.bridge("announce").mockRejectedValueOnce("busy").mockRejectedValueOnce("busy").mockResolvedValue(undefined);
  // No mirror exists yet, so the id waits in the startup queue until the context comes. The second
  // event for n1 arrives while its announcement is still being retried and adds no call: two
  // rejections and one success make three.
  await page.emit("onInboxChanged", { reason: "created", messageId: "n1" });
  await page.emit("onContextChanged", CONTEXT);
  await page.emit("onInboxChanged", { reason: "created", messageId: "n1" });
  await pass(10_000);

  const message = { messageId: "n1", sessionId: "s1", title: "Done", summary: "", createdAt: Date.parse(TIME) };
  expect(page.bridge("announce").mock.calls).toEqual(Array(3).fill([message, CONTEXT]));
  expect(page.bridge("sync")).toHaveBeenLastCalledWith({ unreadCount: 1, messages: [message] }, CONTEXT);
});

test("what a run that nobody here follows has to say has open files looked at again", async () => {
  const page = startSync();
  const { count } = useAgentPauses.getState();
  // The pause count rises even though there is no mirror yet, since that step doesn't depend on
  // the context.
  await page.emit("onInboxChanged", { reason: "created", messageId: "n1" });
  expect(useAgentPauses.getState().count).toBe(count + 1);
});

test("only the newest count is used, and nothing of a context that has ended", async () => {
  const page = startSync();
  const [older, ended] = [Promise.withResolvers(), Promise.withResolvers()];
  // The answers go to the count requests in order: the first context's refresh gets `older`, the
  // first update gets 2, the second update gets `ended`.
  page.count.mockReturnValueOnce(older.promise).mockReturnValueOnce(2).mockReturnValueOnce(ended.promise);
  await page.emit("onContextChanged", CONTEXT);
  await page.emit("onInboxChanged", { reason: "updated" });
  // The answer 7 belongs to request 1 while request 2 is the newest, so the badge stays at 2.
  older.resolve(7);
  await pass();
  expect(badge()).toBe(2);

  await page.emit("onInboxChanged", { reason: "updated" });
  // Another company's context stops the mirror and resets the badge to 0. The late 9 must then
  // change neither the badge nor, with the earlier calls cleared, the recorded syncs.
  await page.emit("onContextChanged", { ...BETA, revision: 2 });
  page.bridge("sync").mockClear();
  ended.resolve(9);
  await pass(10_000);
  expect([badge(), page.bridge("sync").mock.calls]).toEqual([0, []]);
});

test.each([
  { detail: { sessionId: "s1" }, chats: 1 },
  { detail: { error: { code: "SESSION_NOT_FOUND" } }, chats: 0 },
])("a clicked notification opens the inbox and $chats chat, and is acknowledged", async ({ detail, chats }) => {
  const page = startSync();
  const slots = { openWorkspaceTarget: vi.fn(), openChat: vi.fn() };
  useShellSlots.setState(slots);
  await page.emit("onContextChanged", CONTEXT);
  page.bridge("getSessionDetail").mockResolvedValue(detail);
  // Set only after the context was emitted, because the new mirror looks for a target at once and
  // would have used up this single answer.
  page.bridge("peekOpenTarget").mockResolvedValueOnce({ operationId: "o1", sessionId: "s1", context: CONTEXT });
  await page.emit("onOpenTargetAvailable");
  await pass();

  expect(slots.openWorkspaceTarget.mock.calls).toEqual([[{ kind: "inbox" }]]);
  expect(slots.openChat).toHaveBeenCalledTimes(chats);
  // A deleted chat is acknowledged as well; otherwise the same target would be found again at the
  // next look.
  expect(page.bridge("ackOpenTarget").mock.calls).toEqual([["o1", CONTEXT]]);
});

test("notification texts are one line, never cut through a character, and never empty", () => {
  // The title holds only control characters, so it becomes empty and the fallback is used. In the
  // description "\r\n" shrinks to one space, which makes 1 + 1 + 497 = 499 units; the emoji's
  // first half would be the 500th and is dropped rather than left alone. The second record has no
  // valid date and disappears.
  const records = [
    { ...MESSAGE, title: "\n\u0007", description: `a\r\n${"x".repeat(497)}😀` },
    { ...MESSAGE, createdAt: "yesterday" },
  ];
  expect(buildInboxNotificationMessages(records, "Inbox message")).toMatchObject([
    { title: "Inbox message", summary: `a ${"x".repeat(497)}` },
  ]);
});

test("the focused session is repeated every 5 s, and of quick changes only the last is sent", async () => {
  const page = scriptPage();
  vi.useFakeTimers();
  // The reporter's cleanup reads this store, not its prop, before it sends null.
  useAppStateStore.getState().setContextReady(true);
  const sent: unknown[] = [];
  page.bridge("control").mockImplementation(async ({ action, params }) => {
    // The reporter also sends `openBySession` through this bridge, so only the focus calls are
    // collected.
    if (action === "setFocusedSession") sent.push(params.sessionId);
    return { ok: true };
  });
  const focus = (sessionId: string, visible = true) => (
    <FocusedSessionReporter viewerId="v1" sessionId={sessionId} visible={visible} contextReady />
  );
  // s1 is sent at once. While it is under way the rerenders leave null, s2, null and s3 in the
  // outbox, each replacing the one before, so s3 follows. The timer repeats s3 after 5 s; hiding
  // the chat sends null and clears the timer, so the last 20 s add nothing.
  const { rerender } = render(focus("s1"));
  rerender(focus("s2"));
  rerender(focus("s3"));
  await pass(5000);
  rerender(focus("s3", false));
  await pass(20_000);
  expect(sent).toEqual(["s1", "s3", "s3", null]);
});
