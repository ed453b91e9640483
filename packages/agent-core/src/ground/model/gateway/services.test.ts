import { expect, onTestFinished, test } from "vitest";
import {
  answerFieldsFor,
  answerIn,
  liveThread,
  type ModelRequest,
  PLAYED_SERVICES,
  type PlayedAnswer,
  startModelServer,
  usualAnswersTo,
} from "../../../testing/index.ts";
import { signedInAgent } from "../../../testing/testAgent.fixture.ts";

const FOLLOW_UPS = JSON.stringify(["A", "B", "C"].map((prompt) => ({ prompt })));
const TODO = { name: "todo_write", args: { goal: "Sum up", items: [{ id: "1", title: "Look", status: "pending" }] } };
const QUESTION = {
  name: "request_user_waiting",
  args: { waitingId: "w1", cards: [{ id: "c1", title: "Which one?" }] },
};
const CALLS: Record<number, PlayedAnswer["calls"]> = {
  2: ["a.txt", "b.txt"].map((path) => ({ name: "write", args: { path, content: "A note" } })),
  3: [{ name: "bm_screenshot", args: {} }],
};

/** The number in the last message that a person wrote, and whether tools have answered since. */
function stateOf({ messages }: ModelRequest) {
  const numberIn = (content: unknown) => Number(/Turn (\d+)/.exec(JSON.stringify(content))?.[1] ?? 0);
  const asked = messages.findLastIndex(({ role, content }) => role === "user" && numberIn(content) > 0);
  return {
    turn: numberIn(messages[asked]?.content),
    hasResults: messages.slice(asked).some(({ role }) => role === "tool"),
  };
}

test.each(PLAYED_SERVICES)("ten turns with tools run on $name", async (service) => {
  const refused: string[] = [];
  let outage = 0;
  let overflow = 0;
  const server = await startModelServer((request, reply) => {
    if (!request.tools) return service.say(reply, { text: FOLLOW_UPS });
    const refusal = service.rules.map((rule) => rule(request)).find(Boolean);
    if (refusal) {
      refused.push(JSON.stringify(refusal[1]));
      return reply.refuse(refusal[0], Object(refusal[1]));
    }
    const { turn, hasResults } = stateOf(request);
    if (turn === 5 && hasResults && outage++ < 3) return reply.refuse(503);
    if (turn === 6) return reply.refuse(...(service.noCredit as [number, object]));
    if (turn === 8 && hasResults && overflow++ === 0) return reply.refuse(...(service.tooLong as [number, object]));
    if (hasResults) return service.say(reply, { thought: "So.", text: `Answer ${turn}` });
    service.say(reply, { ...(turn % 2 === 0 && { thought: "Hm." }), calls: CALLS[turn] ?? [TODO] });
  });
  onTestFinished(server.close);
  const { agent, window } = await signedInAgent({ isScripted: false, ai: { address: server.address, key: "sk-own" } });
  agent.serveBrowser = (port) => {
    port.on("message", ({ requestId, tool }) => {
      const result = tool === "browser_screenshot" ? { screenshotData: btoa("a picture") } : {};
      port.postMessage({ requestId, ok: true, result });
    });
  };

  const told: string[] = [];
  let sessionId: string | undefined;
  async function ask(input: string | null, fields: object = {}) {
    const from = window.envelopes.length;
    const last = await window.run(input, { ...(sessionId && { sessionId }), ...fields });
    sessionId = last.sessionId;
    const error = window.envelopes.slice(from).find(({ event }) => event.type === "RUN_ERROR")?.event;
    const answer = answerIn(liveThread(window.envelopes), last.turnId);
    told.push(error && "errorCode" in error ? `${error.errorCode}` : answer);
  }
  for (let turn = 1; turn <= 10; turn++) {
    await ask(`Turn ${turn}`);
    if (turn === 5) await ask(null, { requestKind: "regenerate" });
  }
  const answers = (from: number, to: number) =>
    Array.from({ length: to - from + 1 }, (_, place) => `Answer ${from + place}`);
  expect({ told, refused }).toEqual({
    told: [...answers(1, 4), "MODEL_SERVICE_FAILED", "Answer 5", "MODEL_QUOTA_EXHAUSTED", ...answers(7, 10)],
    refused: expect.any(Array),
  });
  // Each of its rules is learnt once.
  expect(refused.length).toBeLessThanOrEqual(service.rules.length);
});

test.each(PLAYED_SERVICES)("a turn that another model has begun goes on on $name", async (service) => {
  const [other] = PLAYED_SERVICES.filter(({ name }) => name === "OpenAI");
  const refused: unknown[] = [];
  const server = await startModelServer((request, reply) => {
    if (!request.tools) return service.say(reply, { text: FOLLOW_UPS });
    if (request.model === "small") return other?.say(reply, { text: "First this.", calls: [QUESTION] });
    const refusal = service.rules.map((rule) => rule(request)).find(Boolean);
    if (refusal) refused.push(refusal[1]);
    if (refusal) return reply.refuse(refusal[0], Object(refusal[1]));
    service.say(reply, { text: "Done." });
  });
  onTestFinished(server.close);
  const { window } = await signedInAgent({ isScripted: false, ai: { address: server.address, key: "sk-own" } });
  const asked = await window.run("Hello", { modelRef: "small" });
  const fields = { ...answerFieldsFor(asked), answers: usualAnswersTo(asked), modelRef: "large" };
  const { turnId } = await window.run(null, fields);
  expect(answerIn(liveThread(window.envelopes), turnId)).toBe("Done.");
  expect(refused.length).toBeLessThanOrEqual(1);
});
