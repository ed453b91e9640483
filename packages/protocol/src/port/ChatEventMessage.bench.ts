import { makeEnvelope } from "../testing/TurnRecorder.ts";
import { ChatEventMessage } from "./ChatEventMessage.ts";

const ROUNDS = 50_000;

export default async function measure() {
  const content = "Orders rose by 12% last week, led by garden hoses. ".repeat(8);
  const envelope = makeEnvelope(
    { type: "TEXT_MESSAGE_CONTENT", messageId: "turn-1:final", delta: "hoses. ", content },
    { eventId: "session-1:epoch-1:1" },
  );
  const json = JSON.stringify(envelope);
  const yardstick = { what: "parsing it as JSON", value: microseconds(() => JSON.parse(json)) };
  const figure = (what: string, jitless: boolean) => {
    const value = microseconds(() => ChatEventMessage.parse(envelope, { jitless }));
    return { what, value, unit: "µs", yardstick, goal: 4 };
  };
  return [
    figure("checking a streamed text event", false),
    figure("the same as a page must, without generated code", true),
  ];
}

/** The best of five runs: the others include warming up, and whatever else the machine was doing. */
function microseconds(work: () => unknown): number {
  const runs = Array.from({ length: 5 }, () => {
    const start = performance.now();
    for (let round = 0; round < ROUNDS; round += 1) work();
    return ((performance.now() - start) * 1000) / ROUNDS;
  });
  return Math.min(...runs);
}
