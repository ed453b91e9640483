import { useState } from "react";
import type { UiMessage } from "../../runtime/messages/UiMessage.ts";
import { dropSpawnAgentParts } from "./layout/dropSpawnAgentParts.ts";
import { layOutThread } from "./layout/layOutThread.ts";
import { type LocalKnowledge, normalizeThreadMessages } from "./layout/normalizeThreadMessages.ts";
import type { ThreadState } from "./layout/ThreadState.ts";
import { useDrawnMessages } from "./useDrawnMessages.ts";

export interface ThreadContent extends ThreadState, LocalKnowledge {
  messages: readonly UiMessage[];
  isSubAgentSession?: boolean;
}

/** The rows of that part of the conversation which is drawn. */
export function useThreadLayout(content: ThreadContent) {
  const { messages, isSubAgentSession } = content;
  const { start, rowsRef } = useDrawnMessages(messages, content.isStreaming);
  const planSourceIds = usePlanSourceIds(content.planReview?.sourceMessageId);

  const drawn = messages.slice(start);
  const normalized = normalizeThreadMessages(isSubAgentSession ? dropSpawnAgentParts(drawn) : drawn, content);
  return { ...layOutThread(normalized, content, planSourceIds), rowsRef };
}

/** A message that was once under review stays a plan when the review moves on. */
function usePlanSourceIds(sourceMessageId: string | undefined): ReadonlySet<string> {
  const [ids, setIds] = useState<ReadonlySet<string>>(new Set());
  if (sourceMessageId && !ids.has(sourceMessageId)) setIds(new Set(ids).add(sourceMessageId));
  return ids;
}
