import {
  type ChatCancelResult,
  type ChatErrorMessage,
  type ChatEventMessage,
  isStreamControlEvent,
} from "@korvane/protocol";
import { ListenerSet } from "#shared/ListenerSet.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import { ChatRuntime, type RuntimeSurroundings } from "./ChatRuntime.ts";
import type { ChatRuntimeHandle, Listen } from "./ChatRuntimeHandle.ts";
import { logFinalization } from "./chatEventLog.ts";
import { RoutedEventLog } from "./RoutedEventLog.ts";

/** What the registry needs of the chat transport. */
export interface ChatMessageSource {
  onChatEvent: Listen<ChatEventMessage>;
  onChatError: Listen<ChatErrorMessage>;
  onCancelResult?: Listen<ChatCancelResult>;
}

interface Route {
  requestId: string;
  sessionId?: string;
}

/**
 * A window's chat runtimes, for the life of one agent context. It routes by request as well as by session, since a
 * new chat learns its session only from the first event of its first request.
 */
export class ChatRuntimeRegistry {
  private readonly runtimesByRequestId = new Map<string, ChatRuntime>();
  private readonly runtimesBySessionId = new Map<string, ChatRuntime>();
  private readonly eventListeners: ListenerSet<[ChatEventMessage]>;
  private readonly surroundings: RuntimeSurroundings;
  private readonly routedEventLog: RoutedEventLog;
  private subscriptions: ((() => void) | undefined)[] = [];
  private disposed = false;

  constructor(
    transport: ChatMessageSource | null,
    { log = console, now = Date.now }: { log?: Logger; now?: () => number } = {},
  ) {
    const onListenerError = (error: unknown) => log.error("[chat] a runtime listener failed", error);
    this.surroundings = { log, now, onListenerError, aliasRequest: (runtime, id) => this.aliasRequest(runtime, id) };
    this.eventListeners = new ListenerSet(onListenerError);
    this.routedEventLog = new RoutedEventLog(log);
    if (transport) this.listenTo(transport);
  }

  /** In place of any transport before it. Returns the function that stops listening. */
  listenTo(transport: ChatMessageSource): () => void {
    this.stopListening();
    this.subscriptions = [
      transport.onChatEvent((envelope) => this.receiveEvent(envelope)),
      transport.onChatError((refusal) => this.adopt(refusal)?.receiveError(refusal)),
      transport.onCancelResult?.((result) => this.adopt(result)?.receiveCancelResult(result)),
    ];
    return () => this.stopListening();
  }

  /** For a request whose session doesn't exist yet. */
  createPendingRuntime(requestId: string): ChatRuntimeHandle {
    if (!requestId) throw new Error("requestId is required for a pending chat runtime");
    const runtime = new ChatRuntime(this.surroundings, { requestId });
    if (!this.aliasRequest(runtime, requestId)) {
      throw new Error(`A chat runtime already exists for request ${requestId}`);
    }
    return runtime.handle;
  }

  /** For a new chat in which nothing has been sent. No message reaches it until it claims a request. */
  createDraftRuntime(): ChatRuntimeHandle {
    return new ChatRuntime(this.surroundings, {}).handle;
  }

  getOrCreateSessionRuntime(sessionId: string): ChatRuntimeHandle {
    if (!sessionId) throw new Error("sessionId is required for a session chat runtime");
    const runtime = this.runtimesBySessionId.get(sessionId) ?? new ChatRuntime(this.surroundings, { sessionId });
    this.runtimesBySessionId.set(sessionId, runtime);
    return runtime.handle;
  }

  getRuntimeBySessionId(sessionId: string): ChatRuntimeHandle | undefined {
    return this.runtimesBySessionId.get(sessionId)?.handle;
  }

  getRuntimeByRequestId(requestId: string): ChatRuntimeHandle | undefined {
    return this.runtimesByRequestId.get(requestId)?.handle;
  }

  /** False when there is no such runtime, or nothing to stop it with. */
  stopRun({ sessionId = "", requestId = "" }: Partial<Route>): boolean {
    const runtime = this.getRuntimeBySessionId(sessionId.trim()) ?? this.getRuntimeByRequestId(requestId.trim());
    return runtime?.stop() ?? false;
  }

  /** Hears every event that a runtime took, after that runtime's own listeners. */
  onRoutedEvent(listener: (envelope: ChatEventMessage) => void): () => void {
    return this.eventListeners.add(listener);
  }

  /** Handles that views still hold go on working, but hear nothing more. */
  dispose(): void {
    this.disposed = true;
    this.stopListening();
    this.runtimesByRequestId.clear();
    this.runtimesBySessionId.clear();
    this.eventListeners.clear();
  }

  private stopListening(): void {
    for (const unsubscribe of this.subscriptions.splice(0)) unsubscribe?.();
    this.routedEventLog.flush();
  }

  private receiveEvent(envelope: ChatEventMessage): void {
    if (this.disposed) return;
    const { event, requestId } = envelope;
    logFinalization(this.surroundings.log, envelope);
    const runtime = this.resolveRuntime(envelope);
    if (!runtime) return;
    this.routedEventLog.note(envelope);
    if (isStreamControlEvent(event)) {
      runtime.receiveStreamControl(envelope);
    } else {
      if (event.type === "RUN_STARTED" && runtime.hasEnded(requestId)) return;
      if (!this.alias(runtime, envelope) || !runtime.receiveEvent(envelope)) return;
    }
    this.eventListeners.emit(envelope);
  }

  /** The message's runtime, known from now on by both of the message's ids. */
  private adopt(route: Route): ChatRuntime | undefined {
    const runtime = this.disposed ? undefined : this.resolveRuntime(route);
    return runtime && this.alias(runtime, route) ? runtime : undefined;
  }

  /** None when the request is one runtime's and the session another's. */
  private resolveRuntime({ requestId, sessionId }: Route): ChatRuntime | undefined {
    const ofRequest = this.runtimesByRequestId.get(requestId);
    const ofSession = sessionId ? this.runtimesBySessionId.get(sessionId) : undefined;
    return ofRequest && ofSession && ofRequest !== ofSession ? undefined : (ofRequest ?? ofSession);
  }

  private alias(runtime: ChatRuntime, { requestId, sessionId }: Route): boolean {
    return this.aliasRequest(runtime, requestId) && (!sessionId || this.aliasSession(runtime, sessionId));
  }

  private aliasRequest(runtime: ChatRuntime, requestId: string): boolean {
    const holder = this.runtimesByRequestId.get(requestId);
    if (!holder) this.runtimesByRequestId.set(requestId, runtime);
    return !holder || holder === runtime;
  }

  private aliasSession(runtime: ChatRuntime, sessionId: string): boolean {
    if (runtime.sessionId === null && !this.runtimesBySessionId.has(sessionId)) {
      runtime.sessionId = sessionId;
      this.runtimesBySessionId.set(sessionId, runtime);
    }
    return runtime.sessionId === sessionId;
  }
}
