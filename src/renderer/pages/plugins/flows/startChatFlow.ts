import { type ChatSessionMode, type ChatSessionStatus, isTerminalSessionStatus, z } from "@korvane/protocol";
import { openChat } from "../../../chat/openers/openChat.ts";
import { stopChatRun } from "../../../chat/runtime/ChatRuntimeProvider.tsx";
import { callAgentControl } from "../../../shell/operations/callAgentControl.ts";
import type { ContextLease } from "../../../shell/operations/contextLease.ts";
import type { ChatContentItem } from "../../../shell/slots/ChatSlots.ts";

export interface ChatFlowNews {
  /** Null when the message never reached the agent. */
  sessionId: string | null;
  sessionStatus: ChatSessionStatus;
}

interface ChatFlowRequest {
  content: ChatContentItem[];
  sessionMode: ChatSessionMode;
  contextLease: ContextLease;
  /** The call with the first final status is the last. None comes after `dispose`, nor from another agent context. */
  onChange(news: ChatFlowNews): void;
}

export interface ChatFlow {
  /** Resolves once the agent has been told. Does nothing after the chat's end. */
  stop(): Promise<void>;
  /** Only stops listening: the chat goes on. */
  dispose(): void;
}

let flowCount = 0;

/** Sends a message in a new chat, and follows that chat to its first end, whatever the assistant shows meanwhile. */
export function startChatFlow({ content, sessionMode, contextLease, onChange }: ChatFlowRequest): ChatFlow {
  const requestId = `chat-flow-req-${Date.now()}-${++flowCount}`;
  let sessionId: string | null = null;
  let hasEnded = false;
  const { chat } = window.agentAPI;
  const stopListening = [
    chat.onEvent((event) => {
      // The answer to a question of the agent's goes on under a request id of its own.
      if (event.requestId === requestId || event.sessionId === sessionId) hear(event.sessionStatus, event.sessionId);
    }),
    chat.onError((refusal) => {
      if (refusal.requestId === requestId) hear("failed", refusal.sessionId);
    }),
  ];
  const withdrawMessage = openChat({
    newSession: true,
    dispatch: "send",
    requestId,
    content,
    sessionMode,
    contextLease,
    onSendFailed: () => hear("failed"),
  });
  return { stop, dispose };

  function hear(sessionStatus: ChatSessionStatus, namedSessionId: string | null = null): void {
    if (!contextLease.isCurrent()) return void dispose();
    sessionId ??= namedSessionId;
    hasEnded = isTerminalSessionStatus(sessionStatus);
    if (hasEnded) dispose();
    onChange({ sessionId, sessionStatus });
  }

  async function stop(): Promise<void> {
    withdrawMessage();
    // The user may have gone on with something else in that chat.
    if (hasEnded || !contextLease.isCurrent()) return;
    const run = { requestId, ...(sessionId && { sessionId }) };
    if (stopChatRun(run)) return;
    chat.cancel({ type: "chat-cancel", ...run });
    if (!sessionId) return;
    const request = { resource: "session", action: "stop", params: { id: sessionId } } as const;
    await callAgentControl(request, z.unknown(), "SessionStopResponse");
  }

  function dispose(): void {
    for (const stopHearing of stopListening.splice(0)) stopHearing();
  }
}
