import type { ChatEventMessage } from "@korvane/protocol";
import { SESSION_ID, TurnRecorder } from "@korvane/protocol/testing";
import { ChatRuntimeRegistry } from "./ChatRuntimeRegistry.ts";
import { createPlayedTransport } from "./playedTransport.fixture.ts";

const EVENTS = 10_000;
const quiet = { debug() {}, info() {}, warn() {}, error() {} };

export default async function measure() {
  const lines = recordLongSession().map((envelope) => JSON.stringify(envelope));
  const parse = () => lines.map((line): ChatEventMessage => JSON.parse(line));
  const yardstick = { what: "parsing them as JSON", value: bestOfSeven(() => parse) };
  const value = bestOfSeven(() => {
    // Fresh objects each time, as they come from the port: no string has been hashed yet.
    const envelopes = parse();
    const { transport } = openSession();
    return () => transport.deliver(...envelopes);
  });
  return [
    { what: "10,000 streamed events folded into a session", value, unit: "ms", yardstick, goal: 5 },
    {
      what: "parts of the state that a text event replaces",
      value: mostReplacedByText(parse()),
      unit: "fields",
      goal: 2,
    },
  ];
}

/** Some seventy turns, each with reasoning, five tool calls and an answer of a hundred pieces. */
function recordLongSession(): ChatEventMessage[] {
  const session = new TurnRecorder();
  for (let turn = 1; session.envelopes.length < EVENTS; turn += 1) {
    session.start({ requestId: `request-${turn}`, turnId: `turn-${turn}` }).think("Compare the last two weeks.");
    for (const callId of [1, 2, 3, 4, 5].map((call) => `call-${turn}-${call}`)) {
      session.callTool(callId, "read", { path: "orders.csv" }).endTool(callId, { ok: true });
    }
    session.finish("Orders rose by 12% last week, led by garden hoses. ".repeat(10));
  }
  return session.envelopes.slice(0, EVENTS);
}

function openSession() {
  const transport = createPlayedTransport();
  const runtime = new ChatRuntimeRegistry(transport, { log: quiet }).getOrCreateSessionRuntime(SESSION_ID);
  runtime.subscribe(() => {});
  runtime.events.onChatEvent(() => {});
  return { transport, runtime };
}

/** Two are due: the sequence number and the place in the text. */
function mostReplacedByText(envelopes: ChatEventMessage[]): number {
  const { transport, runtime } = openSession();
  let most = 0;
  for (const envelope of envelopes) {
    const before = new Map(Object.entries(runtime.getSnapshot().state));
    transport.deliver(envelope);
    const replaced = Object.entries(runtime.getSnapshot().state).filter(
      ([field, value]) => value !== before.get(field),
    );
    if (envelope.event.type === "TEXT_MESSAGE_CONTENT") most = Math.max(most, replaced.length);
  }
  return most;
}

function bestOfSeven(prepare: () => () => unknown): number {
  const runs = Array.from({ length: 7 }, () => {
    const work = prepare();
    const start = performance.now();
    work();
    return performance.now() - start;
  });
  return Math.min(...runs);
}
