import {
  type AgentPortMessageOf,
  type AgentPortMessageType,
  checked,
  nonBlankText,
  type PagePortMessage,
  z,
} from "@korvane/protocol";
import type { AgentPortClient } from "./AgentPortClient.ts";

export interface Query<Answer extends AgentPortMessageType> {
  /** The page's name for it, as in "getSnapshot timeout". */
  name: string;
  request: PagePortMessage;
  answer: Answer;
  /** The fields that an answer must repeat to be this request's. */
  matching: Record<string, string>;
  /** For what only the success form repeats. */
  fits?(answer: AgentPortMessageOf<Answer>): boolean;
  timeoutMs?: number;
}

const Ids = z.record(z.string(), nonBlankText);

/** Sends a chat message and waits for the first answer that matches, in its success or its error form. */
export async function askAgent<Answer extends AgentPortMessageType>(
  client: AgentPortClient,
  { name, request, answer, matching, fits = () => true, timeoutMs = 10_000 }: Query<Answer>,
): Promise<AgentPortMessageOf<Answer>> {
  // No answer can repeat a blank id, not even a refusal.
  const expected = Object.entries({ ...checked(Ids, matching), type: answer });
  return client.request({
    message: request,
    isAnswer: (incoming) =>
      expected.every(([field, value]) => incoming[field] === value) && fits(incoming as AgentPortMessageOf<Answer>),
    timeout: { ms: timeoutMs, message: `${name} timeout` },
  });
}
