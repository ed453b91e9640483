import { makeEnvelope } from "../testing/TurnRecorder.ts";
import { ChatEventMessage } from "./ChatEventMessage.ts";

const BATCHES = 200;
const BATCH = 500;

export default async function measure() {
  const content = "Orders rose by 12% last week, led by garden hoses. ".repeat(8);
  const envelope = makeEnvelope(
    { type: "TEXT_MESSAGE_CONTENT", messageId: "turn-1:final", delta: "hoses. ", content },
    { eventId: "session-1:epoch-1:1" },
  );
  const json = JSON.stringify(envelope);
  const [parsed, checked, checkedInPage] = microseconds([
    () => JSON.parse(json),
    () => ChatEventMessage.parse(envelope),
    () => ChatEventMessage.parse(envelope, { jitless: true }),
  ]);
  const common = { unit: "µs", yardstick: { what: "parsing it as JSON", value: parsed }, goal: 4 };
  return [
    { what: "checking a streamed text event", value: checked, ...common },
    { what: "the same as a page must, without generated code", value: checkedInPage, ...common },
  ];
}

/**
 * Of each the best of many short batches, in alternation: the machine's other work slows a check, which uses much memory,
 * more than it slows parsing, and no long batch escapes it.
 */
function microseconds(works: (() => unknown)[]): number[] {
  const best = works.map(() => Number.POSITIVE_INFINITY);
  for (let batch = 0; batch < BATCHES; batch++) {
    for (const [index, work] of works.entries()) {
      const start = performance.now();
      for (let round = 0; round < BATCH; round++) work();
      best[index] = Math.min(best[index] ?? 0, ((performance.now() - start) * 1000) / BATCH);
    }
  }
  return best;
}
