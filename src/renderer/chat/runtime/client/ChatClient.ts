import type { ChatEventMessage } from "@korvane/protocol";
import { ListenerSet } from "#shared/ListenerSet.ts";
import type { UiMessage } from "../messages/UiMessage.ts";
import type { PendingChatRequest } from "../requests/ChatSendPayload.ts";
import type { ChatConnection } from "../stream/createChatConnection.ts";
import type { ChatFollower } from "../stream/streamChatEvents.ts";
import { applyRunEvent } from "./applyRunEvent.ts";

export type ChatClientState = Readonly<{
  messages: readonly UiMessage[];
  /** A run that this client began is going on. */
  isLoading: boolean;
  /** A run is going on, whoever began it. */
  sessionGenerating: boolean;
  /** Why the last run failed, or its request was refused. */
  error: string | null;
}>;

export interface OutgoingMessage {
  id: string;
  /** Empty for answers to cards, which show no message. */
  content: string;
}

/** One session's messages, kept up to date from its connection. It never starts a run by itself. */
export class ChatClient {
  private state: ChatClientState;
  private readonly listeners = new ListenerSet();
  private readonly follower: ChatFollower = {
    receive: (envelope) => this.receive(envelope),
    onRefused: ({ error }) => this.update({ error: error.message }),
  };
  private stopWatchingRun: (() => void) | undefined;

  /** A client that begins in the middle of a run has missed its start, and is told. */
  constructor(
    private readonly connection: ChatConnection,
    { messages, sessionGenerating }: Pick<ChatClientState, "messages" | "sessionGenerating">,
  ) {
    this.state = { messages, sessionGenerating, isLoading: false, error: null };
  }

  getState = (): ChatClientState => this.state;

  subscribe = (listener: () => void): (() => void) => this.listeners.add(listener);

  catchUp(): void {
    this.connection.catchUp(this.follower);
  }

  /** Catches up and follows the session's events, until the returned function is called. */
  follow(): () => void {
    return this.connection.subscribe(this.follower);
  }

  /** Shows the message and sends the request. When it returns, both have happened; when it throws, neither. */
  sendMessageConfirmed = ({ id, content }: OutgoingMessage, request: PendingChatRequest): void => {
    const others = this.state.messages.filter((message) => message.id !== id);
    const sent: UiMessage = { id, role: "user", createdAt: new Date(), parts: [{ type: "text", content }] };
    this.startRun(content ? [...others, sent] : others, request);
  };

  /** Sends the request in place of what followed the last user message. */
  reload = (request: PendingChatRequest): void => {
    const { messages } = this.state;
    this.startRun(messages.slice(0, messages.findLastIndex(({ role }) => role === "user") + 1), request);
  };

  /** Makes the client ready for the next message. Stopping the agent is the transport's work. */
  stop = (): void => {
    this.stopWatchingRun?.();
    this.update({ isLoading: false });
  };

  setMessages = (next: readonly UiMessage[] | ((held: readonly UiMessage[]) => readonly UiMessage[])): void => {
    this.update({ messages: typeof next === "function" ? next(this.state.messages) : next });
  };

  private startRun(messages: readonly UiMessage[], request: PendingChatRequest): void {
    const before = this.state;
    if (before.isLoading) throw new Error("Chat client did not confirm local message acceptance");
    this.update({ messages, isLoading: true, error: null });
    try {
      this.stopWatchingRun = this.connection.send(request, () => this.update({ isLoading: false }));
    } catch (error) {
      this.update(before);
      throw error;
    }
  }

  private receive(envelope: ChatEventMessage): boolean {
    const { event } = envelope;
    switch (event.type) {
      case "RUN_STARTED":
        this.update({ sessionGenerating: true, error: null });
        return true;
      case "RUN_FINISHED":
      case "RUN_CANCELLED":
      case "WAITING_REQUESTED":
        this.update({ sessionGenerating: false });
        return true;
      case "RUN_ERROR":
        this.update({ sessionGenerating: false, error: event.message });
        return true;
    }
    const { messages: held } = this.state;
    const messages = applyRunEvent(held, envelope);
    if (messages && messages !== held) this.update({ messages });
    return messages !== undefined;
  }

  private update(changes: Partial<ChatClientState>): void {
    this.state = { ...this.state, ...changes };
    this.listeners.emit();
  }
}
