/*
 * Drives a MainLine from both ends: the tests call it as the agent does, and through the fixture
 * reply as the main process would. They check how a session question ends, who hears a message,
 * and what becomes of an invalid analytics event.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { lineToTest } from "./mainLine.fixture.ts";

test("a question ends with its own answer, a refusal, thirty seconds of silence or the agent's end", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { main, questions } = lineToTest();
  const ask = () => main.ensureFreshSession({}).catch((error: Error) => error.message);
  const outcomes = [ask(), ask(), ask()];
  // The later question is answered first: the request id ties an answer to its question, not the
  // order.
  questions[1]?.answer("second");
  questions[0]?.refuse();
  // Only the third question is still open, so it alone times out, and the answer that follows
  // changes nothing.
  vi.advanceTimersByTime(30_000);
  questions[2]?.answer("too late");
  // Asked after the clock has moved, this one is still waiting when the line closes.
  outcomes.push(ask());
  main.close();
  expect(await Promise.all(outcomes)).toEqual([
    null,
    "second",
    "The application did not say who is signed in",
    "The agent is ending",
  ]);
});

test("a listener hears other messages until its signal aborts, and not the answers", async () => {
  const { main, questions } = lineToTest();
  const life = new AbortController();
  const heard: unknown[] = [];
  main.onMessage(({ data }) => heard.push(data), life.signal);
  // The signal has aborted before the call, so this listener must never be heard.
  main.onMessage(() => heard.push("after its end"), AbortSignal.abort());
  const token = main.ensureFreshSession({});
  questions[0]?.answer("token");
  main.receive({ data: "first" });
  life.abort();
  main.receive({ data: "second" });
  expect([await token, heard]).toEqual(["token", ["first"]]);
});

test("a wrong analytics event is reported as our bug, and neither sent nor thrown", () => {
  const { main, posted, defects } = lineToTest();
  const call = { source_call_id: "c", source_type: "sql", source_provider: "dunmere", call_result: "success" } as const;
  main.track("chat_realtime_source_used", { ...call, latency_ms: -1 });
  main.track("chat_realtime_source_used", { ...call, latency_ms: 1 });
  expect(defects).toHaveLength(1);
  expect(posted).toEqual([
    { type: "telemetry:track", event_name: "chat_realtime_source_used", properties: { ...call, latency_ms: 1 } },
  ]);
});
