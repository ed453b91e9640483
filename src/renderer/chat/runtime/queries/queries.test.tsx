/*
 * Tests the chat's cached queries, from the session lists to the snapshot of a long session. The
 * first three work on a bare query client, with answers, events or a transport made up on the
 * spot. The last two start a chat agent and open a window on it, and order faults from the agent
 * to see what the cache keeps when a request fails.
 */
import type { ChatSnapshotResult } from "@korvane/protocol";
import { makeEnvelope } from "@korvane/protocol/testing";
import { type InfiniteData, MutationObserver, QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { renderHook } from "@testing-library/react";
import { range } from "es-toolkit";
import { expect, test, vi } from "vitest";
import { patiently, startChatAgent } from "../session/chatOnRealAgent.fixture.tsx";
import type { ChatTransport, SessionListPage } from "../transport/ChatTransport.ts";
import { applyRoutedEventToQueryCache } from "./applyRoutedEventToQueryCache.ts";
import { chatQueryKeys, type SessionListFilters } from "./chatQueryKeys.ts";
import { createOptimisticSessionListMutation } from "./createOptimisticSessionListMutation.ts";
import { useArchiveSessionMutation } from "./sessionListMutations.ts";
import { useChatSessionList } from "./sessionQueries.ts";

/**
 * Ordered as the agent's answer in two tests, the last of which looks for this message in the
 * rejection.
 */
const error = { code: "PLAYED", message: "Not now" };

function listed(queryClient: QueryClient, filters?: SessionListFilters) {
  const list = queryClient.getQueryData<InfiniteData<SessionListPage>>(chatQueryKeys.sessionList(filters));
  return list?.pages.flatMap(({ sessions }) => sessions) ?? [];
}

/**
 * Fills only the unfiltered list, with a single page, so one change to the lists means one write.
 */
function cacheWith(...sessionIds: string[]): QueryClient {
  const queryClient = new QueryClient();
  const sessions = sessionIds.map((sessionId) => ({ sessionId, title: "old", status: "completed", updatedAt: "" }));
  queryClient.setQueryData(chatQueryKeys.sessionList(), { pages: [{ sessions, hasMore: false }], pageParams: [] });
  return queryClient;
}

// The renames are a to "first", a to "newer" and b to "other". If only the first is refused, the
// lists go back to old and old, and the two later ones are applied again, giving "newer" and
// "other".
test.each([
  { refused: [0], titles: ["newer", "other"] },
  { refused: [1], titles: ["first", "other"] },
  { refused: [0, 1], titles: ["old", "other"] },
  { refused: [2, 1, 0], titles: ["old", "old"] },
  { refused: [0, 2], titles: ["newer", "old"] },
])("refused renames $refused take back themselves and no other", async ({ refused, titles }) => {
  const queryClient = cacheWith("a", "b");
  const renames = [
    ["a", "first"],
    ["a", "newer"],
    ["b", "other"],
  ].map(([id, title = ""]) => {
    // Each rename waits for its own answer, so the test alone decides in which order they settle.
    const answer = Promise.withResolvers<void>();
    const mutation = createOptimisticSessionListMutation<void>(
      () => answer.promise,
      () => (session) => (session.sessionId === id ? { ...session, title } : session),
    );
    return { answer, done: new MutationObserver(queryClient, mutation).mutate().catch(() => "refused") };
  });
  // Polled because a mutation first waits for running fetches to be cancelled before it patches
  // the lists.
  await expect.poll(() => listed(queryClient).map(({ title }) => title)).toEqual(["newer", "other"]);
  // The accepted ones settle first. They must still be kept while an earlier one is open, since
  // its refusal restores a copy of the lists from before them.
  for (const [index, { answer, done }] of renames.entries()) {
    if (refused.includes(index)) continue;
    answer.resolve();
    await done;
  }
  for (const index of refused) {
    // Waiting for each refusal lets its rollback finish before the next begins, so the order in
    // "refused" is the order of the rollbacks.
    renames[index]?.answer.reject(new Error("No"));
    expect(await renames[index]?.done).toBe("refused");
  }
  expect(listed(queryClient).map(({ title }) => title)).toEqual(titles);
  // Nothing observes the list here, so invalidating it fetches nothing and the mark stays. Writing
  // data clears the mark, so it also shows that the last change came before it.
  expect(queryClient.getQueryState(chatQueryKeys.sessionList())?.isInvalidated).toBe(true);
});

test("the update times of streamed pieces reach the lists once a frame, and never after the run's end", async () => {
  const queryClient = cacheWith("a", "b");
  // The spy is set after the cache is filled, so that first write isn't counted.
  const writes = vi.spyOn(queryClient, "setQueryData");
  const piece = { type: "TEXT_MESSAGE_CONTENT", messageId: "m", delta: "x", content: "x" } as const;
  // The loop never yields, so all 100 pieces fall before the next frame, and only time 49 of each
  // session is left waiting.
  for (const time of range(50)) {
    for (const sessionId of ["a", "b"]) {
      applyRoutedEventToQueryCache(queryClient, makeEnvelope(piece, { sessionId, sessionUpdatedAt: `${time}` }));
    }
  }
  const end = { type: "RUN_CANCELLED", runId: "r", threadId: "b", presentationDisposition: "keep" } as const;
  const ended = { sessionId: "b", sessionStatus: "interrupted", sessionUpdatedAt: "50" } as const;
  // The end of b's run is written at once and takes b's waiting piece away. The frame then writes
  // a alone, which makes two writes in all.
  applyRoutedEventToQueryCache(queryClient, makeEnvelope(end, ended));
  await expect.poll(() => listed(queryClient)).toMatchObject([{ updatedAt: "49" }, { status: "interrupted" }]);
  expect(writes).toHaveBeenCalledTimes(2);
});

test("a message has only the first page of a long list read again, and no session goes missing", async () => {
  const queryClient = new QueryClient();
  // From s9999 down to s8500, 1500 sessions in pages of 30, so the whole list takes 50 reads. The
  // ids serve as update times as well and fall from first to last when compared as strings.
  const ids = range(1500).map((number) => `s${9999 - number}`);
  const getSessionList = vi.fn(async ({ cursor }: { cursor?: string } = {}) => {
    const start = cursor ? ids.indexOf(cursor) + 1 : 0;
    const sessions = ids.slice(start, start + 30).map((sessionId) => ({ sessionId, updatedAt: sessionId }));
    return { sessions, hasMore: start + 30 < ids.length, nextCursor: sessions.at(-1)?.sessionId };
  });
  const transport = { getSessionList } as unknown as ChatTransport;
  const { result } = renderHook(() => useChatSessionList(transport), {
    wrapper: (props) => <QueryClientProvider client={queryClient} {...props} />,
  });
  await expect.poll(() => result.current.hasNextPage, patiently).toBe(true);
  // Loads all the pages, so that reading the whole list again would show up as 50 calls.
  while ((await result.current.fetchNextPage()).hasNextPage);
  getSessionList.mockClear();

  // The new session comes in at the top and s9997 goes. The first page thus still ends at s9970,
  // where the second one takes over.
  ids.unshift("t1");
  ids.splice(3, 1);
  const start = {
    type: "RUN_STARTED",
    runId: "r",
    threadId: "t1",
    agentId: "main",
    provider: "p",
    model: "m",
  } as const;
  // The lists don't hold t1 yet, so patching can't bring it in; only the refetch can.
  applyRoutedEventToQueryCache(queryClient, makeEnvelope(start, { sessionId: "t1" }));
  await expect.poll(() => listed(queryClient)[0]?.sessionId, patiently).toBe("t1");
  expect(getSessionList).toHaveBeenCalledTimes(1);
  // The set drops repeats between pages, so this checks that nothing is missing, left over or out
  // of order.
  expect([...new Set(listed(queryClient).map(({ sessionId }) => sessionId))]).toEqual(ids);
});

test("a search passes archived sessions over, and an error answer fails the list but leaves it standing", async () => {
  const { agent, elsewhere, openWindow } = await startChatAgent();
  const { sessionId } = await elsewhere.run("apples");
  await elsewhere.run("more apples");
  const { transport, queryClient } = openWindow();
  const { result } = renderHook(
    () => {
      useChatSessionList(transport);
      // The spaces are trimmed in the key, so the list is found under "apples" below.
      useChatSessionList(transport, { keyword: " apples " });
      return useArchiveSessionMutation(transport);
    },
    { wrapper: (props) => <QueryClientProvider client={queryClient} {...props} /> },
  );
  const found = () => listed(queryClient, { keyword: "apples" });
  await expect.poll(() => [listed(queryClient).length, found().length], patiently).toEqual([2, 2]);

  // Ordered before archiving, because the mutation has the lists fetched again as soon as it
  // settles.
  await agent.orderFault({ chat: "chat-session-list-get", error });
  await result.current.mutateAsync({ sessionId });
  await expect.poll(() => queryClient.getQueryState(chatQueryKeys.sessionList())?.status, patiently).toBe("error");
  // The archived session stays in the plain list, marked by the patch, while the search below
  // loses it because its filters have archived set to false.
  expect(listed(queryClient).map(({ archived }) => archived)).toEqual([false, true]);
  expect(found().map(({ title }) => title)).toEqual(["More apples"]);
});

test("a long session fills from its end, and is read again only as far back as it has changed", async () => {
  const { agent, elsewhere, openWindow } = await startChatAgent();
  const { sessionId } = await elsewhere.run("compact 0");
  const addTurns = async (from: number, to: number) => {
    for (const number of range(from, to)) await elsewhere.run(`compact ${number}`, { sessionId });
  };
  await addTurns(1, 45);
  const window = openWindow();
  const pages = vi.spyOn(window.transport, "getSnapshot");
  const asked = () => window.shown().flatMap(({ role, parts }) => (role === "user" ? parts : []));
  // Compares the whole run of questions from 0 on, so a gap, a repeat or a wrong order between
  // pages fails.
  const untilWhole = (count: number) =>
    expect.poll(asked, patiently).toEqual(range(count).map((number) => `compact ${number}`));

  await window.show(sessionId);
  await untilWhole(45);
  // The first drawing begins at turn 25 of 0 to 44, so the first page holds 20 turns. Two more
  // reads bring the other 25.
  expect(window.visit().drawn[0]?.messages[0]?.parts).toMatchObject([{ content: "compact 25" }]);
  expect(pages).toHaveBeenCalledTimes(3);
  const before = window.view().messages;

  await window.show();
  // Once this is answered, the agent knows that nobody watches the session any more.
  await window.transport.getSessionDetail(sessionId);
  await addTurns(45, 70);
  pages.mockClear();
  await window.show(sessionId);
  await untilWhole(70);
  // Of the 25 new turns, the latest page covers 50 to 69. The next one reaches back past 45 to
  // turns already known, so reading stops there.
  expect(pages).toHaveBeenCalledTimes(2);
  // The old messages must be the very same objects, even those that were read a second time.
  expect(before.filter((message, index) => message !== window.view().messages[index])).toEqual([]);

  await window.show();
  await window.show(sessionId);
  await expect.poll(() => window.visit().session?.context.snapshotHydrated, patiently).toBe(true);
  window.send("compact 70");
  await expect.poll(() => window.visit().tracked, patiently).toHaveLength(1);
  expect(window.visit().session?.runtimeKey).toMatch(/recovery-0$/);

  // A turn that no refetch reaches: only the change itself and its undoing can show there.
  const { turnId = "" } = before[0] ?? {};
  const ratingOf = () =>
    window.queryClient
      .getQueryData<ChatSnapshotResult>(chatQueryKeys.snapshot(sessionId))
      ?.messages.findLast((message) => message.turnId === turnId)?.feedback?.value;
  // Accepted first, so that taking back the refused "down" has a rating to return to.
  await window.view().submitFeedback(turnId, "up");
  await agent.orderFault({ chat: "chat-feedback-submit", error });
  await expect(window.view().submitFeedback(turnId, "down")).rejects.toThrow("Not now");
  expect(ratingOf()).toBe("up");
}, 60_000);
