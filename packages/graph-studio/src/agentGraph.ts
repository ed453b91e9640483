import { randomUUID } from "node:crypto";
import { basename } from "node:path";
import type { TurnOutcome } from "@korvane/agent-core/gateway";
import {
  type ChatAttachment,
  type ChatRequestMessage,
  check,
  checked,
  nonBlankText,
  WaitingAnswer,
  type WaitingCard,
} from "@korvane/protocol";
import type { BaseMessage } from "@langchain/core/messages";
import { END, interrupt, MessagesValue, START, StateGraph, StateSchema } from "@langchain/langgraph";
// biome-ignore lint/plugin: the graph library takes these records apart itself.
import * as z from "zod";
import { shownMessages } from "./shownMessages.ts";
import { studio } from "./studio.ts";

// The graph server takes both from the same file.
export { onlyStudio } from "./onlyStudio.ts";

const State = new StateSchema({
  messages: MessagesValue,
  /** The agent's session behind the studio's thread. */
  sessionId: z.string().optional(),
  /** Files that have gone out: the server repeats a run's configuration in the thread's later runs. */
  attached: z.array(z.string()).optional(),
  /** What the agent has asked, until it is answered. */
  waiting: z.object({ waitingId: z.string(), version: z.number().optional(), cards: z.array(z.any()) }).nullish(),
});

interface TurnState {
  messages: BaseMessage[];
  sessionId?: string;
  attached?: string[];
  waiting?: TurnOutcome["waiting"];
}

interface TurnConfig {
  signal?: AbortSignal;
  configurable?: Record<string, unknown>;
  writer?(chunk: unknown): void;
}

/** One node, which runs a turn of the agent. It runs again for each answer that the agent waits for. */
export const agent = new StateGraph(State)
  .addNode("turn", runTurn)
  .addEdge(START, "turn")
  .addConditionalEdges("turn", ({ waiting }) => (waiting ? "turn" : END), ["turn", END])
  .compile();

async function runTurn(state: TurnState, { signal, configurable, writer }: TurnConfig) {
  // The studio shows the question, and comes back here with what the person has answered.
  const answer = state.waiting ? interrupt(state.waiting) : undefined;
  if (!studio.agent) throw new Error("Nobody is signed in to Korvane");
  const modelRef = studio.modelRef();
  const { attached = [] } = state;
  const files = attachmentsIn(configurable).filter(({ path = "" }) => !attached.includes(path));
  const request: ChatRequestMessage = {
    type: "chat-request",
    requestId: `studio_${randomUUID()}`,
    modelRef,
    modelDisplayName: modelRef,
    sessionId: state.sessionId,
    ...(state.waiting
      ? { input: null, data: {}, ...answerFields(state.waiting, answer) }
      : { input: lastInput(state.messages), data: { context: { files } } }),
  };
  const { sessionId, waiting, messages } = await studio.agent.run(request, { signal, onEvent: writer });
  const sent = state.waiting ? [] : files.map(({ path = "" }) => path);
  return { sessionId, waiting, attached: [...attached, ...sent], messages: shownMessages(messages) };
}

/** Gives the files that a run's configuration names under "attachments", as paths on this computer. */
export async function resolveStudioInputAttachments({ configurable }: TurnConfig): Promise<ChatAttachment[]> {
  const paths = checked(z.array(nonBlankText), configurable?.attachments ?? []);
  // As in the chat, the agent finds out whether a file is there.
  return paths.map((path) => ({ name: basename(path), path }));
}

/** The graph whose next user message has these files attached. */
export function withStudioInputAttachments(graph: typeof agent, files: ChatAttachment[]): typeof agent {
  return graph.withConfig({ configurable: { files } }) as typeof agent;
}

const attachmentsIn = (configurable: TurnConfig["configurable"]) => (configurable?.files ?? []) as ChatAttachment[];

function lastInput(messages: BaseMessage[]): string {
  const last = messages.at(-1);
  if (last?.getType() !== "human") throw new Error("The last message must be the user's");
  return last.text;
}

/** An answer is text for every card, or a list of complete answers. */
function answerFields({ waitingId, version, cards }: NonNullable<TurnOutcome["waiting"]>, given: unknown) {
  const complete = check(z.array(WaitingAnswer), given);
  const answers = complete.ok ? complete.value : cards.map((card) => answerTo(card, String(given)));
  const requestKind = cards[0]?.kind === "approval" ? "approval_response" : "clarification_response";
  return { requestKind, waitingId, waitingVersion: version, answers } as const;
}

/** An operation is allowed only by the very name of the action that allows it. */
function answerTo({ id: cardId, kind, actions, options }: WaitingCard, text: string): WaitingAnswer {
  const isMeant = (label: string) => label.toLowerCase() === text.trim().toLowerCase();
  if (kind === "approval") {
    const action = actions?.find(({ actionId, label }) => isMeant(actionId) || isMeant(label));
    return { cardId, actionId: action?.actionId ?? "reject" };
  }
  const option = options?.find(({ id, label }) => isMeant(id) || isMeant(label));
  return option ? { cardId, selectedOptionIds: [option.id] } : { cardId, freeText: text };
}
