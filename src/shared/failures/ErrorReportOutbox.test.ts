import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createRecordingLogger } from "../logging/recordingLogger.fixture.ts";
import { ErrorReportOutbox, type QueuedReport } from "./ErrorReportOutbox.ts";

// The clock must be faked before `setUp` runs, because `setUp` reads `Date.now` once and hands
// that function to the outbox.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * Passing the `stored` map of an earlier outbox plays a restart on the same disk. `add` uses the
 * id as the envelope too, so `taken` lists ids.
 */
function setUp(stored = new Map<string, QueuedReport>()) {
  const taken: unknown[] = [];
  const answer = vi.fn(async (_body: unknown) => new Response());
  const console = createRecordingLogger();
  const outbox = new ErrorReportOutbox({
    url: "https://reports.invalid",
    store: {
      load: () => [...stored.values()],
      save: (report) => void stored.set(report.eventId, report),
      remove: (eventId) => void stored.delete(eventId),
    },
    fetch: async (_url, request) => {
      const response = await answer(request?.body);
      if (response.ok) taken.push(request?.body);
      return response;
    },
    now: Date.now,
    console,
  });
  return { outbox, stored, taken, answer, console, add: (id: string) => outbox.add(id, id) };
}

test("reports outlast an outage and a server error, and arrive in order without anybody asking", async () => {
  const { outbox, stored, taken, answer, console, add } = setUp();
  // Only the first two sends fail; after that `answer` falls back to its default, an empty 200.
  answer.mockRejectedValueOnce(new Error("offline")).mockResolvedValueOnce(new Response(null, { status: 503 }));
  ["a", "b", "a"].forEach(add);
  expect([...stored.keys()]).toEqual(["a", "b"]);
  expect(await outbox.flush()).toBe(false);
  // Long enough for both retries: one after the rejected send, one after the 503. The two failures
  // share a single warning because warnings are rate limited.
  await vi.advanceTimersByTimeAsync(3000);
  expect({ taken, stored: stored.size, warnings: console.lines.length }).toEqual({
    taken: ["a", "b"],
    stored: 0,
    warnings: 1,
  });
});

test("a report that is on its way when the process dies is sent by the next", async () => {
  const dying = setUp();
  // The send never settles, so the report is never forgotten and stays in `stored`.
  dying.answer.mockReturnValue(new Promise(() => {}));
  dying.add("a");
  // Sending starts a microtask after `add`; this lets it get under way.
  await vi.advanceTimersByTimeAsync(0);
  const next = setUp(dying.stored);
  await vi.advanceTimersByTimeAsync(1000);
  expect(next.taken).toEqual(["a"]);
});

test("a report that is refused for good doesn't hold up the next", async () => {
  const { outbox, taken, answer, add } = setUp();
  // A 413 counts as answered for good, so "huge" is dropped and the same pass goes on to "b".
  answer.mockResolvedValueOnce(new Response(null, { status: 413 }));
  ["huge", "b"].forEach(add);
  expect([await outbox.flush(), taken]).toEqual([true, ["b"]]);
});

test("nothing is sent while the service has asked for a pause", async () => {
  const { outbox, taken, answer, add } = setUp();
  answer.mockResolvedValueOnce(new Response(null, { status: 429, headers: { "retry-after": "60" } }));
  add("a");
  // One second short of the pause: this flush returns without sending and sets the timer anew for
  // the remaining 1000 ms.
  await vi.advanceTimersByTimeAsync(59_000);
  expect([await outbox.flush(), taken]).toEqual([false, []]);
  await vi.advanceTimersByTimeAsync(1000);
  expect(taken).toEqual(["a"]);
});

test("it keeps the newest 100 reports, and none for more than 7 days", () => {
  const { stored, add } = setUp();
  // That makes 101 reports, r0 to r100, so the last `add` pushes out r0, the oldest.
  for (let n = 0; n <= 100; n++) add(`r${n}`);
  expect([stored.size, stored.has("r0")]).toEqual([100, false]);
  // Moves the date without firing timers. The next `add` finds all 100 reports 8 days old and
  // drops them before it stores its own.
  vi.setSystemTime(Date.now() + 8 * 24 * 3_600_000);
  add("fresh");
  expect([...stored.keys()]).toEqual(["fresh"]);
});
