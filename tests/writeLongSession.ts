/*
 * Fills a session with history by sending requests straight through the page's agent API, without
 * typing. The requests go over in batches, the page runs each batch one turn at a time, and the
 * session id it returns joins the next batch to the same session.
 */
import { chatRequest } from "@korvane/agent-core/testing";
import type { ChatRequestMessage } from "@korvane/protocol";
import type { TestPage } from "@korvane/shell/testing";

const TURNS_A_CALL = 10;

/** A new session with the wishes "WORD 1", "WORD 2" and so on, each answered. The agent should run at speed 0. */
export async function writeLongSession(page: TestPage, word: string, turnCount: number): Promise<void> {
  const requests = Array.from({ length: turnCount }, (_, index) => chatRequest(`${word} ${index + 1}`));
  let sessionId: string | null = null;
  // With 25 turns the calls carry 10, 10 and 5 requests.
  while (requests.length > 0) sessionId = await page.evaluate(runInTurn, requests.splice(0, TURNS_A_CALL), sessionId);
}

/** Runs in the page. */
async function runInTurn(requests: ChatRequestMessage[], givenSessionId: string | null): Promise<string | null> {
  const { chat } = window.agentAPI;
  let sessionId = givenSessionId;
  for (const request of requests) {
    sessionId = await new Promise<string>((resolve) => {
      // Listens before the request goes out, so that even an immediate answer is noticed.
      const stop = chat.onEvent((envelope) => {
        if (envelope.requestId !== request.requestId || envelope.event.type !== "TURN_FINALIZED") return;
        stop();
        resolve(envelope.sessionId);
      });
      chat.request({ ...request, ...(sessionId && { sessionId }) });
    });
  }
  return sessionId;
}
