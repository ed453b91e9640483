/*
 * Takes an embedded agent through a scripted conversation in a temporary home: a question and its
 * answer, a failure and a stop.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { embedAgent } from "../gateway.ts";
import { chatRequest } from "../testing/index.ts";

const context = { accountId: "account-1", companyId: "company-1" };

test("an embedded agent does whole turns, waits for answers, and stops when told", async () => {
  const home = mkdtempSync(join(tmpdir(), "korvane-embedded-"));
  vi.stubEnv("KORVANE_HOME", home);
  vi.stubEnv("KORVANE_AGENT_SCRIPTED", "1");
  vi.stubEnv("KORVANE_AGENT_SPEED", "0");
  // This parent drops what it is sent and never says anything, so the turns have to work without a
  // main process.
  const agent = await embedAgent({ post() {}, listen() {} }, context, home);
  onTestFinished(() => {
    agent.close();
    vi.unstubAllEnvs();
    rmSync(home, { recursive: true });
  });

  agent.speak("en");
  const asked = await agent.run(chatRequest("ask"));
  expect(asked.waiting?.cards[0]?.kind).toBe("clarification");
  const { sessionId, waiting } = asked;
  // Each card gets an answer under its own id, and the `waitingId` ties them to the question that
  // was asked.
  const answers = waiting?.cards.map(({ id: cardId }) => ({ cardId, freeText: "Tea" }));
  const fields = { sessionId, requestKind: "clarification_response", waitingId: waiting?.waitingId, answers } as const;
  const answered = await agent.run(chatRequest(null, fields));
  expect(answered.waiting).toBeNull();
  expect(answered.messages.length).toBeGreaterThan(asked.messages.length);
  await expect(agent.run(chatRequest("fail"))).rejects.toThrow("The model could not answer.");

  const stop = new AbortController();
  // The first event aborts the signal. By then `run` knows the session and can post the cancel,
  // and the turn's end rejects with the default text.
  const stopped = agent.run(chatRequest("slow"), { signal: stop.signal, onEvent: () => stop.abort() });
  await expect(stopped).rejects.toThrow("The turn was stopped");
});
