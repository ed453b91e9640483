import type { ChatSnapshotResult } from "@korvane/protocol";
import { type ReactNode, useEffect, useMemo } from "react";
import { ChatClient, type ChatClientState } from "../client/ChatClient.ts";
import { snapshotToUiMessages } from "../messages/snapshotToUiMessages.ts";
import type { ChatConnection } from "../stream/createChatConnection.ts";
import { useStoreOnceAFrame } from "../useStoreOnceAFrame.ts";

/** The client as of this render. `getState` tells how it stands this moment. */
export type Chat = ChatClientState &
  Pick<ChatClient, "getState" | "sendMessageConfirmed" | "reload" | "stop" | "setMessages">;

/** Makes a connection whose stream goes on where the given snapshot ends. */
export type ConnectFrom = (snapshot: ChatSnapshotResult | null) => ChatConnection;

interface ChatClientProviderProps {
  /** The session's `runtimeKey`. A recovery brings a new client; what the user is doing in the views goes on. */
  clientKey: string;
  /** Read when the client is made. */
  snapshot: ChatSnapshotResult | null;
  connection: ConnectFrom;
  live?: boolean;
  children(chat: Chat): ReactNode;
}

export function ChatClientProvider({
  clientKey,
  snapshot,
  connection,
  live = true,
  children,
}: ChatClientProviderProps) {
  // Messages and cursor come from the very same snapshot, or text would be doubled or lost.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a later snapshot is joined with the client, and starts no other
  const client = useMemo(() => {
    const made = new ChatClient(connection(snapshot), {
      messages: snapshot ? snapshotToUiMessages(snapshot.messages, snapshot.turns).messages : [],
      sessionGenerating: snapshot?.detail.status === "in_progress",
    });
    // The client before it may have shown more than the snapshot has.
    if (live) made.catchUp();
    return made;
  }, [clientKey]);
  useEffect(() => (live ? client.follow() : undefined), [client, live]);

  const state = useStoreOnceAFrame(client.subscribe, client.getState);
  const chat = useMemo((): Chat => {
    const { getState, sendMessageConfirmed, reload, stop, setMessages } = client;
    const sessionGenerating = live && state.sessionGenerating;
    return { ...state, sessionGenerating, getState, sendMessageConfirmed, reload, stop, setMessages };
  }, [client, state, live]);
  return children(chat);
}
