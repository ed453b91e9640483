import { AgentTransportError, type ChatError, type ChatHistoryGet, type ChatRequestMessage } from "@korvane/protocol";
import type { AgentPortClient } from "./AgentPortClient.ts";

/** The two requests whose answers go to listeners. Where none will come, the bridge gives the error form itself. */
export function createChatSenders(client: AgentPortClient, getGeneration: () => number) {
  /** A request that is sent again keeps its generation, so that the agent of another context refuses it. */
  const stamps = new Map<string, number>();
  /** The agent says nothing to a repeat of these. */
  const begun = new Set<string>();

  function stamped(message: ChatRequestMessage): ChatRequestMessage {
    const contextLifecycleGeneration = stamps.get(message.requestId) ?? getGeneration();
    if (contextLifecycleGeneration < 0) return { ...message };
    stamps.set(message.requestId, contextLifecycleGeneration);
    return { ...message, contextLifecycleGeneration };
  }

  /** It is open until the agent's first word on it. From then on it is a run, and a snapshot tells how that ended. */
  async function sendAndWatch(message: ChatRequestMessage): Promise<void> {
    const { requestId, sessionId } = message;
    try {
      const { type } = await client.request<{ type: string }>({
        message,
        isAnswer: (incoming) =>
          (incoming.type === "chat-event" || incoming.type === "chat-error") && incoming.requestId === requestId,
      });
      if (type === "chat-event") begun.add(requestId);
    } catch (failure) {
      stamps.delete(requestId);
      const error = toChatError(failure);
      client.answerInAgentsPlace({ type: "chat-error", requestId, ...(sessionId && { sessionId }), error });
    }
  }

  return {
    request(message: ChatRequestMessage): void {
      if (begun.has(message.requestId)) client.sendOneWay(stamped(message));
      else void sendAndWatch(stamped(message));
    },
    getHistory(message: ChatHistoryGet): void {
      const { sessionId } = message;
      const type = "chat-history-result";
      client
        .request({
          message: { ...message },
          isAnswer: (incoming) => incoming.type === type && incoming.sessionId === sessionId,
        })
        .catch((failure) =>
          client.answerInAgentsPlace({ type, sessionId, messages: [], hasMore: false, error: toChatError(failure) }),
        );
    },
  };
}

function toChatError(failure: unknown): ChatError {
  return failure instanceof AgentTransportError
    ? { code: failure.code, message: failure.message, retryable: true }
    : { code: "INVALID_REQUEST", message: "The request could not be posted", retryable: false };
}
