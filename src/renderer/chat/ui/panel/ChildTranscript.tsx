/*
 * Loads a sub-agent's session on its own, apart from the conversation beneath, and draws it with
 * the same thread viewport. Until there is a snapshot, only a loading or error state shows. After
 * that the provider creates the chat, and the inner component derives the view from it.
 */
import type { ChatSessionStatus } from "@korvane/protocol";
import { useMemo } from "react";
import { useChatTransport } from "../../runtime/ChatProvider.tsx";
import { type Chat, ChatClientProvider } from "../../runtime/session/ChatClientProvider.tsx";
import { type ChatSession, useChatSession } from "../../runtime/session/useChatSession.ts";
import { useChatSessionView } from "../../runtime/session/useChatSessionView.ts";
import { useStickToBottom } from "../scrolling/useStickToBottom.ts";
import { dropSpawnAgentParts } from "../thread/layout/dropSpawnAgentParts.ts";
import { normalizeThreadMessages } from "../thread/layout/normalizeThreadMessages.ts";
import { SubAgentTranscriptState, type TranscriptVariant } from "./SubAgentTranscriptState.tsx";
import { ThreadViewport } from "./ThreadViewport.tsx";

interface ChildTranscriptProps {
  sessionId: string;
  title: string;
  isActive: boolean;
  onOpenFile(path: string): void;
}

/**
 * What a thread with nothing to draw shows instead. Being a full Record, it stops compiling when
 * the protocol gains a status that has no entry here.
 */
const WITHOUT_MESSAGES: Record<ChatSessionStatus, TranscriptVariant> = {
  pending: "queued",
  in_progress: "loading",
  waiting: "loading",
  completed: "empty",
  interrupted: "interrupted",
  failed: "failed",
};

/** A sub-agent's session, to be read only. Once it has been loaded, a later failure leaves it in view. */
export function ChildTranscript(props: ChildTranscriptProps) {
  const binding = useChatSession({ transport: useChatTransport(), sessionId: props.sessionId });
  const { snapshot, connection, live } = binding;
  // Only a missing snapshot leads here. An error merely chooses between the two states, so it is
  // ignored once there is something to show.
  if (!snapshot) {
    return (
      <SubAgentTranscriptState variant={binding.error ? "loadError" : "loading"} onReload={binding.reloadSnapshot} />
    );
  }
  return (
    <ChatClientProvider clientKey={binding.runtimeKey} {...{ snapshot, connection, live }}>
      {(chat) => <LoadedTranscript {...props} {...{ chat, binding }} />}
    </ChatClientProvider>
  );
}

/**
 * A component of its own because its hooks need `chat`, which exists only inside the provider's
 * callback.
 */
function LoadedTranscript(props: ChildTranscriptProps & { chat: Chat; binding: ChatSession }) {
  const { title, isActive, onOpenFile, chat, binding } = props;
  const session = useChatSessionView(useChatTransport(), chat, binding.context, {});
  const { messages, runError, sessionStatus } = session;
  const { containerRef } = useStickToBottom([messages]);
  // Counted after both layout steps, as messages may exist of which these leave nothing to draw.
  // `messages.length` would then leave the view blank, without the state for its status.
  const hasMessages = useMemo(() => normalizeThreadMessages(dropSpawnAgentParts(messages)).length > 0, [messages]);
  return (
    <ThreadViewport
      {...{ session, isActive, containerRef, onOpenFile }}
      sessionTitle={title}
      isSubAgentSession
      readOnly
      emptyState={
        !hasMessages &&
        !runError && (
          <SubAgentTranscriptState variant={WITHOUT_MESSAGES[sessionStatus]} onReload={binding.reloadSnapshot} />
        )
      }
    />
  );
}
