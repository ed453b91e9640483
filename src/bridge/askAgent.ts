import type { AgentPortMessageOf, AgentPortMessageType, PagePortMessage } from "@korvane/protocol";
import type { AgentPortClient } from "./AgentPortClient.ts";

export class QueryTimeoutError extends Error {}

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

/** Sends a chat message and waits for the first answer that matches, in its success or its error form. */
export function askAgent<Answer extends AgentPortMessageType>(
  client: AgentPortClient,
  { name, request, answer, matching, fits, timeoutMs = 10_000 }: Query<Answer>,
): Promise<AgentPortMessageOf<Answer>> {
  return new Promise((resolve, reject) => {
    let withdraw = () => {};
    const stopListening = client.onTypedEvent(answer, (message) => {
      if (!Object.entries(matching).every(([field, value]) => Reflect.get(message, field) === value)) return;
      if (fits && !fits(message)) return;
      stop();
      resolve(message);
    });
    const timer = setTimeout(() => fail(new QueryTimeoutError(`${name} timeout`)), timeoutMs);
    function stop() {
      clearTimeout(timer);
      stopListening();
      withdraw();
    }
    function fail(error: unknown) {
      stop();
      reject(error);
    }
    try {
      withdraw = client.sendOneWay(request);
    } catch (error) {
      fail(error);
    }
  });
}
