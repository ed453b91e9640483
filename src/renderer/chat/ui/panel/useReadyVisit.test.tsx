/*
 * Takes the hook through a series of visits with fake timers and snapshots that are answered by
 * hand, checking which visit is shown at each moment.
 */
import type { ChatSnapshotResult } from "@korvane/protocol";
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { act, renderHook } from "@testing-library/react";
import type { ReactNode } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ChatProvider } from "../../runtime/ChatProvider.tsx";
import type { ChatTransport } from "../../runtime/transport/ChatTransport.ts";
import { useReadyVisit } from "./useReadyVisit.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * The async variant lets promise callbacks run between timers, and `act` applies the state updates
 * that they cause.
 */
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));

test("the last visit stays until the chosen session is read, for a moment at most, and no earlier choice comes back", async () => {
  const answers = new Map<string, PromiseWithResolvers<ChatSnapshotResult>>();
  const getSnapshot = vi.fn((sessionId: string) => {
    const answer = Promise.withResolvers<ChatSnapshotResult>();
    answers.set(sessionId, answer);
    return answer.promise;
  });
  const answer = (id: string) => answers.get(id)?.resolve({ messages: [], turns: [] } as never);
  const queryClient = new QueryClient();
  const wrapper = ({ children }: { children: ReactNode }) => (
    <QueryClientProvider client={queryClient}>
      <ChatProvider transport={{ getSnapshot } as Partial<ChatTransport> as ChatTransport} revealLocalFile={() => {}}>
        {children}
      </ChatProvider>
    </QueryClientProvider>
  );
  const { result, rerender } = renderHook(useReadyVisit, {
    wrapper,
    initialProps: { newSessionKey: 1, sessionId: null as string | null },
  });

  rerender({ newSessionKey: 2, sessionId: "quick" });
  // The snapshot is still unanswered, so visit 1 stays on show.
  expect(result.current.newSessionKey).toBe(1);
  answer("quick");
  await pass(1);
  expect(result.current.newSessionKey).toBe(2);

  rerender({ newSessionKey: 3, sessionId: "passed over" });
  rerender({ newSessionKey: 4, sessionId: "slow" });
  answer("passed over");
  await pass(40);
  // 40 ms are within the 50 ms limit, and the answer for visit 3 no longer counts because visit 4
  // has replaced it. Another 20 ms pass the limit, and visit 4 appears unread.
  expect(result.current.newSessionKey).toBe(2);
  await pass(20);
  expect(result.current.newSessionKey).toBe(4);

  rerender({ newSessionKey: 5, sessionId: "quick" });
  await pass(1);
  expect(result.current.newSessionKey).toBe(5);
  // One call each for "quick", "passed over" and "slow"; the second visit to "quick" finds its
  // snapshot in the query client.
  expect(getSnapshot).toHaveBeenCalledTimes(3);

  rerender({ newSessionKey: 6, sessionId: null });
  // Without a session there is nothing to read, so the visit is shown with no time passing.
  expect(result.current.newSessionKey).toBe(6);
  await pass(100);
  expect(result.current.newSessionKey).toBe(6);
});
