import { expect, onTestFinished, test, vi } from "vitest";
import {
  answerFieldsFor,
  answerIn,
  liveThread,
  type ModelServer,
  PLAYED_SERVICES,
  type PlayedService,
  playedTurnOf,
  playTurn,
  startModelServer,
  usualAnswersTo,
} from "../../../testing/index.ts";
import { signedInAgent } from "../../../testing/testAgent.fixture.ts";

/** What is sent to the service's own address comes to the played one. */
function aiAt({ address }: PlayedService, server: ModelServer) {
  const { fetch } = globalThis;
  const send = (url: string, request: RequestInit) => fetch(url.replace(`${address}`, server.address), request);
  if (address) vi.stubGlobal("fetch", send);
  onTestFinished(() => void vi.unstubAllGlobals());
  return { address: address ?? server.address, key: "sk-own" };
}

test.each(PLAYED_SERVICES)("ten turns with tools run on $name", async (service) => {
  const refused: unknown[] = [];
  let outage = 0;
  let overflow = 0;
  const server = await startModelServer((request, reply) => {
    const { turn, hasResults } = playedTurnOf(request);
    if (turn === 5 && hasResults && outage++ < 3) return reply.refuse(503);
    if (turn === 6 && request.tools) return reply.refuse(...service.noCredit);
    if (turn === 8 && hasResults && overflow++ === 0) return reply.refuse(...service.tooLong);
    refused.push(playTurn(service, request, reply) ?? []);
  });
  onTestFinished(server.close);
  const { agent, window } = await signedInAgent({ isScripted: false, ai: aiAt(service, server) });
  agent.serveBrowser = (port) => {
    port.on("message", ({ requestId, tool }) => {
      const result = tool === "browser_screenshot" ? { screenshotData: btoa("\xff\xd8\xff") } : { pageId: "own" };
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
  const answers = (...turns: number[]) => turns.map((turn) => `Answer ${turn}`);
  expect({ told, refused: refused.flat() }).toEqual({
    told: [
      ...answers(1, 2, 3, 4),
      "MODEL_SERVICE_FAILED",
      "Answer 5",
      "MODEL_QUOTA_EXHAUSTED",
      ...answers(7, 8, 9, 10),
    ],
    refused: expect.any(Array),
  });
  // Each of its rules is learnt once, and what its model gave never goes missing.
  expect(JSON.stringify(refused)).not.toMatch(/missing|passed back|Unknown name|were found without/);
  expect(refused.flat().length).toBeLessThanOrEqual(service.rules.length);
});

const QUESTION = {
  name: "request_user_waiting",
  args: { waitingId: "w1", cards: [{ id: "c1", title: "Which one?" }] },
};

test.each(PLAYED_SERVICES)("a turn that another model has begun goes on on $name", async (service) => {
  const refused: unknown[] = [];
  const server = await startModelServer((request, reply) => {
    if (request.tools && request.model === "small") return service.say(reply, { calls: [QUESTION] }, request);
    refused.push(playTurn(service, request, reply) ?? []);
  });
  onTestFinished(server.close);
  const { window } = await signedInAgent({ isScripted: false, ai: aiAt(service, server) });
  const asked = await window.run("Turn 1", { modelRef: "small" });
  const fields = { ...answerFieldsFor(asked), answers: usualAnswersTo(asked), modelRef: "large" };
  const { turnId } = await window.run(null, fields);
  expect(answerIn(liveThread(window.envelopes), turnId)).toBe("Answer 1");
  expect(refused.flat().length).toBeLessThanOrEqual(service.rules.length);
});
