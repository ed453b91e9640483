/*
 * Drives the tracker through its ways of ending a request: an answer, a time-out, a failed send
 * and `rejectAll`. Predictable ids let the tests name a request before its answer arrives.
 */
import { afterEach, expect, test, vi } from "vitest";
import { createRequestTracker } from "./requestTracker.ts";

afterEach(() => vi.useRealTimers());

function makeTracker(send: (envelope: string) => void = () => {}) {
  let count = 0;
  return createRequestTracker<string, string, string>({
    generateId: () => `r${++count}`,
    buildEnvelope: (requestId, request) => `${requestId} ${request}`,
    send,
    parseResult: (message) => ({ requestId: String(message), settle: (entry) => entry.resolve(`for ${message}`) }),
    timeoutMs: 1000,
    timeoutError: ({ requestId }) => new Error(`${requestId} timed out`),
  });
}

test("answers find their requests in any order", async () => {
  const tracker = makeTracker();
  const both = Promise.all([tracker.request("a"), tracker.request("b")]);
  // The second "r1" returns false because the first one already took the entry. Passing the method
  // unbound works since it doesn't use `this`.
  expect(["r2", "r1", "r1"].map(tracker.handleMessage)).toEqual([true, true, false]);
  expect(await both).toEqual(["for r1", "for r2"]);
});

test("an answer after the time-out changes nothing", async () => {
  vi.useFakeTimers();
  const tracker = makeTracker();
  const request = tracker.request("a");
  vi.advanceTimersByTime(1000);
  // The time-out fires at exactly 1000 ms and removes r1, so the answer finds no entry.
  expect(tracker.handleMessage("r1")).toBe(false);
  await expect(request).rejects.toThrow("r1 timed out");
});

test("a failed send and rejectAll leave nothing pending", async () => {
  vi.useFakeTimers();
  const tracker = makeTracker((envelope) => {
    // Throws a string on purpose, to show that the caller still receives an `Error`.
    if (envelope.endsWith("bad")) throw "port closed";
  });
  await expect(tracker.request("bad")).rejects.toThrow("port closed");
  const request = tracker.request("good");
  const reason = new Error("agent stopped");
  tracker.rejectAll(reason);
  await expect(request).rejects.toBe(reason);
  expect([tracker.size, vi.getTimerCount()]).toEqual([0, 0]);
});
