/*
 * Lets a test chat through a window's bridge and follow the envelopes that the window has heard. A
 * window goes through `connect` first; after that `run` sends a request and waits for its last
 * word, and `answerAll` goes on through `run` while that word is a question. `orderFault` takes
 * another way: it asks the page only for the agent's address and token, and orders the fault over
 * HTTP.
 */
import {
  answerFieldsFor,
  chatRequest,
  isLastWord,
  type OrderedFault,
  orderAgentFault,
  usualAnswersTo,
} from "@korvane/agent-core/testing";
import { type ChatEventMessage, type ChatRequestMessage, ChatSnapshotResult, checked } from "@korvane/protocol";
import { expect, vi } from "vitest";
import type { AgentHttpConfig } from "#shared/agent/agentStates.ts";
import type { Korvane } from "./launchKorvane.ts";

/** Chatting as a page does, over the bridge of a real window. */
type InWindow = Pick<Korvane, "page">;

export const patiently = { timeout: 60_000, interval: 100 };

export const envelopes = ({ page }: InWindow): Promise<ChatEventMessage[]> => page.heard("agentAPI.chat.onEvent");

/** Waits for the window's port, and starts to listen on it. */
export async function connect<Window extends InWindow>(window: Window): Promise<Window> {
  await expect.poll(() => window.page.call("agentAPI.getPortHealth"), patiently).toMatchObject({ connected: true });
  await envelopes(window);
  return window;
}

export async function snapshot({ page }: InWindow, sessionId: string, range = {}): Promise<ChatSnapshotResult> {
  return checked(ChatSnapshotResult, await page.call("agentAPI.chat.getSnapshot", sessionId, range));
}

export function until(window: InWindow, matches: (envelope: ChatEventMessage) => boolean): Promise<ChatEventMessage> {
  // The search begins at the oldest envelope each time, so one that came before this call counts
  // too. A condition must be narrow enough not to fit an earlier turn, which is why `lastWordOf`
  // compares the request's id.
  return vi.waitUntil(async () => (await envelopes(window)).find(matches), patiently);
}

export const lastWordOf = (window: InWindow, requestId: string) =>
  until(window, (envelope) => envelope.requestId === requestId && isLastWord(envelope));

/** Until the turn ends or asks. */
export async function run(window: InWindow, request: ChatRequestMessage): Promise<ChatEventMessage> {
  await window.page.call("agentAPI.chat.request", request);
  return lastWordOf(window, request.requestId);
}

export const answer = (window: InWindow, asked: ChatEventMessage) =>
  run(window, chatRequest(null, { ...answerFieldsFor(asked), answers: usualAnswersTo(asked) }));

/** Gives the usual answers for as long as the turn asks. */
export async function answerAll(window: InWindow, begun: ChatEventMessage): Promise<ChatEventMessage> {
  let last = begun;
  // A turn that didn't end in a question comes back as it was, with nothing sent.
  while (last.event.type === "WAITING_REQUESTED") last = await answer(window, last);
  return last;
}

/** For an application that was launched with `KORVANE_AGENT_FAULTS` "1". */
export async function orderFault({ page }: InWindow, fault: OrderedFault): Promise<void> {
  // Read anew for each fault, so no address or token is kept from an earlier call.
  const { host, port, token } = (await page.call("agentAPI.http.getConfig")) as AgentHttpConfig;
  await orderAgentFault({ baseUrl: `http://${host}:${port}`, bearerToken: token }, fault);
}
