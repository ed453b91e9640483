import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import type { ChatEventMessage } from "@korvane/protocol";
import { SESSION_ID, TurnRecorder } from "@korvane/protocol/testing";
import { launchApp, type TestPage } from "@korvane/shell/testing";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { ChatRuntimeRegistry } from "./ChatRuntimeRegistry.ts";
import { createPlayedTransport } from "./playedTransport.fixture.ts";
import timeFolding from "./timeFolding.page.ts?script";

type Times = { parseMs: number; foldMs: number };

const MAIN_SCRIPT = join(import.meta.dirname, "../../../../../dist/main/main.js");
const EVENTS = 10_000;
const ROUNDS = 15;
const SETTLE_MS = 2000;

export default async function measure() {
  const envelopes = recordLongSession();
  const lines = envelopes.map((envelope) => JSON.stringify(envelope));
  const rounds = await inMainWindow((page) => timeRounds(page, lines));
  const best = (time: keyof Times) => Math.min(...rounds.map((round) => round[time]));
  const value = best("foldMs");
  const yardstick = { what: "parsing them as JSON", value: best("parseMs") };
  return [
    { what: "10,000 streamed events folded into a session", value, unit: "ms", yardstick, goal: 5 },
    {
      what: "parts of the state that a text event replaces",
      value: mostReplacedByText(envelopes),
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

/** In the application itself, since what a log line costs depends on who listens to the console. */
async function inMainWindow<Result>(work: (page: TestPage) => Promise<Result>): Promise<Result> {
  const app = await launchApp(MAIN_SCRIPT);
  try {
    await app.test.page().waitFor("button");
    await setTimeout(SETTLE_MS);
    return await work(app.test.page());
  } finally {
    await app.stop();
  }
}

function timeRounds(page: TestPage, lines: string[]): Promise<Times[]> {
  const step = new Function(
    "sessionId",
    "lines",
    `const time = ${timeFolding}; return Array.from({ length: ${ROUNDS} }, () => time(sessionId, lines));`,
  );
  return page.evaluate(step as (sessionId: string, lines: string[]) => Times[], SESSION_ID, lines);
}

/** Two are due: the sequence number and the place in the text. */
function mostReplacedByText(envelopes: ChatEventMessage[]): number {
  const transport = createPlayedTransport();
  const registry = new ChatRuntimeRegistry(transport, { log: createRecordingLogger() });
  const runtime = registry.getOrCreateSessionRuntime(SESSION_ID);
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
