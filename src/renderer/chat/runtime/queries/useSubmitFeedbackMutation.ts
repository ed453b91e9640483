import type { ChatMessage, ChatSnapshotResult } from "@korvane/protocol";
import { type QueryClient, useMutation } from "@tanstack/react-query";
import type { ChatTransport } from "../transport/ChatTransport.ts";
import type { TurnFeedback } from "../transport/submitFeedback.ts";
import { chatQueryKeys } from "./chatQueryKeys.ts";
import { invalidateSnapshot } from "./useChatSnapshot.ts";

/** The cached snapshot shows the rating at once, and loses it again if the agent refuses. */
export function useSubmitFeedbackMutation(transport: ChatTransport) {
  return useMutation({
    mutationFn: ({ sessionId, turnId, value, tags, reason, context }: TurnFeedback) =>
      transport.submitFeedback(sessionId, turnId, value, tags, reason, context),
    async onMutate({ sessionId, turnId, value, tags }, { client }) {
      await client.cancelQueries({ queryKey: chatQueryKeys.snapshot(sessionId) });
      const feedback = value === "unrated" ? null : { value, updatedAt: new Date().toISOString(), tags };
      return { before: exchangeFeedback(client, sessionId, turnId, feedback) };
    },
    // Only the rating goes back: older pages and newer turns may have come in since.
    onError: (_error, { sessionId, turnId }, held, { client }) =>
      void (held && exchangeFeedback(client, sessionId, turnId, held.before)),
    onSettled: (_result, _error, { sessionId }, _held, { client }) => void invalidateSnapshot(client, sessionId),
  });
}

/** Returns the rating that the turn's last answer had. */
function exchangeFeedback(
  queryClient: QueryClient,
  sessionId: string,
  turnId: string,
  feedback: ChatMessage["feedback"],
): ChatMessage["feedback"] {
  const key = chatQueryKeys.snapshot(sessionId);
  const snapshot = queryClient.getQueryData<ChatSnapshotResult>(key);
  const rated = snapshot?.messages.findLast((message) => message.role === "assistant" && message.turnId === turnId);
  if (!snapshot || !rated) return undefined;
  const messages = snapshot.messages.map((message) => (message === rated ? { ...message, feedback } : message));
  queryClient.setQueryData(key, { ...snapshot, messages });
  return rated.feedback;
}
