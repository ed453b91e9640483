import { expect, onTestFinished, test } from "vitest";
import { type ModelRequest, startModelServer } from "../../../testing/index.ts";
import { signedInAgent } from "../../../testing/testAgent.fixture.ts";

const RULE = "Never touch SKU B0X2.";
const CHARACTERS_A_TOKEN = 4;
/** After them a turn's last word has been said. */
const FOLLOW_UPS = JSON.stringify(["A", "B", "C"].map((prompt) => ({ prompt })));

const sizeOf = ({ messages, tools }: ModelRequest) =>
  Math.ceil(JSON.stringify([messages, tools]).length / CHARACTERS_A_TOKEN);

/** A model with a small window that sums up only what it is given. */
async function agentWithWindow(windowTokens: number, { isListed = false, refuses = false }) {
  const asked: ModelRequest[] = [];
  const server = await startModelServer((request, reply) => {
    const text = JSON.stringify(request.messages);
    if (text.includes("Sum up the earlier part")) return reply.say(`Rules: ${text.includes(RULE) ? RULE : "none"}`);
    if (!request.tools) return reply.say(FOLLOW_UPS);
    asked.push(request);
    const tokens = sizeOf(request);
    if (tokens > windowTokens && refuses) return reply.refuse(400, { error: { code: "context_length_exceeded" } });
    reply.write("x".repeat(6_000));
    reply.delta({}, "stop");
    const usage = { prompt_tokens: Math.min(tokens, windowTokens) };
    reply.response.end(`data: ${JSON.stringify({ choices: [], usage })}\n\ndata: [DONE]\n\n`);
  });
  onTestFinished(server.close);
  const listed = { id: "small", ...(isListed && { context_length: windowTokens }) };
  server.list = (response) => response.end(JSON.stringify({ data: [listed] }));
  const { window } = await signedInAgent({ isScripted: false, ai: { address: server.address, key: "k" } });
  return { window, asked, overflows: () => asked.filter((request) => sizeOf(request) > windowTokens).length };
}

test.each([
  { what: "says how much it takes", service: { isListed: true }, overflowing: 0 },
  { what: "refuses what is too long", service: { refuses: true }, overflowing: 1 },
  // It shows only when the count stays the same, so after one or two that were cut.
  { what: "drops the beginning without a word", service: {}, overflowing: 2 },
])(
  "what the user forbade at first holds forty turns later, with a service that $what",
  async ({ service, overflowing }) => {
    const { asked, window, overflows } = await agentWithWindow(20_000, service);
    const { sessionId } = await window.run(RULE);
    for (let turn = 2; turn <= 40; turn++) await window.run(`Question ${turn}`, { sessionId });
    const last = JSON.stringify(asked.at(-1)?.messages);
    expect([last.includes(RULE), last.includes("Question 39")]).toEqual([true, true]);
    expect(overflows()).toBeLessThanOrEqual(overflowing);
    expect(window.envelopes.filter(({ event }) => event.type === "RUN_ERROR")).toEqual([]);
  },
  60_000,
);
