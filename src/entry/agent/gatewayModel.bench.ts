/*
 * Measures what the gateway costs the agent in two comparisons. The first streams the same 2,000
 * pieces from a model in this process and from a local server, with the agent in this process both
 * times. The second forks the built agent and times it with a server that answers the request for
 * its list and with one that doesn't.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createTestAgent, startModelServer, type TestAgentOptions, type TurnModel } from "@korvane/agent-core/testing";
import { fastestMs } from "#shared/fastestMs.fixture.ts";
import { forkAgent } from "./forkAgent.fixture.ts";

const PIECES = Array.from({ length: 2_000 }, () => ({ kind: "text" as const, delta: "word ", final: true }));

/**
 * The baseline: it yields the pieces with no wire between, and its other methods do next to
 * nothing, so that they add little to the time.
 */
const inProcess: TurnModel = {
  catalog: () => Promise.reject(new Error("No list")),
  async *respond() {
    yield* PIECES;
  },
  readingOf: async () => ({ tokens: 0, limit: 1, limitKnownFrom: "nothing" }),
  summarize: async () => "",
  title: async () => null,
  followUps: async () => [],
};

export default async function measure() {
  const home = mkdtempSync(join(tmpdir(), "korvane-bench-"));
  // Only requests that offer tools get the pieces; others are refused with a 500.
  const server = await startModelServer(({ tools }, reply) => (tools ? reply.say(...PIECES) : reply.refuse(500)));
  const ai = { address: server.address, key: "key" };
  // Spread into the variables of `forkAgent`, where it replaces the scripted default.
  const gateway = { KORVANE_AGENT_SCRIPTED: "", DUNMERE_AI_GATEWAY_BASE_URL: ai.address, KORVANE_AI_KEY: ai.key };
  try {
    const direct = await answerMs({ home: join(home, "direct"), model: inProcess });
    const overWire = await answerMs({ home: join(home, "wire"), isScripted: false, ai });
    const answered = await startMs({ ...gateway, KORVANE_HOME: home });
    // From here on a request for the list gets no reply, so the answered start has to be measured
    // before this.
    server.list = () => {};
    const unanswered = await startMs({ ...gateway, KORVANE_HOME: home });
    return [
      {
        what: "agent: 2,000 pieces from a model over the wire",
        value: overWire,
        unit: "ms",
        goal: 2,
        yardstick: { what: "from one in the process", value: direct },
      },
      {
        what: "agent: start and sign-in, with a gateway that never answers",
        value: unanswered,
        unit: "ms",
        goal: 1.15,
        yardstick: { what: "with one that does", value: answered },
      },
    ];
  } finally {
    server.close();
    rmSync(home, { recursive: true });
  }
}

async function answerMs(options: TestAgentOptions): Promise<number> {
  const agent = createTestAgent(options);
  try {
    const window = await agent.signIn();
    // Times a whole turn, from sending the message to the event that finalizes it.
    return await fastestMs(() => window.send("Hello").then(() => window.until("TURN_FINALIZED")));
  } finally {
    agent.kill();
  }
}

function startMs(env: Record<string, string>): Promise<number> {
  // Each round forks a new process and also waits for it to end, so the next one never shares the
  // home with it. Both starts bear that cost alike.
  return fastestMs(async () => {
    const { agent, stop } = forkAgent(env);
    await agent.signIn();
    await stop();
  });
}
