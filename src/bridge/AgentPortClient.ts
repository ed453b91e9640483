import {
  type AgentPortMessageOf,
  type AgentPortMessageType,
  AgentTransportError,
  type ControlActionOf,
  type ControlCall,
  ControlRequestMessage,
  type ControlResource,
  type ControlResponse,
  checked,
  createRequestTracker,
  isPlainObject,
  type PagePortMessage,
} from "@korvane/protocol";
import type { Port } from "@korvane/shell/bridge";
import type { AgentPortHealth } from "#shared/agent/agentStates.ts";
import { ListenerSet } from "#shared/ListenerSet.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import { summarizeError } from "#shared/logging/summarizeError.ts";

const CONTROL_TIMEOUT_MS = 30_000;
const QUEUE_LIMIT = 100;

export const SWITCHING = "Agent context is switching";
const DEGRADED = "Agent is in degraded state";
const QUEUE_FULL = "Pre-port request queue is full";

type Outgoing = ControlRequestMessage | PagePortMessage;

/**
 * A window's side of its port to the agent. What is sent before the port exists waits in a bounded queue;
 * when the agent's context goes, the queue goes with it, so that nothing reaches an agent it wasn't meant for.
 * Log lines never carry a message's content.
 */
export class AgentPortClient {
  private port: Port | null = null;
  private readonly prePortQueue: Outgoing[] = [];
  private degraded = false;
  private contextUnavailable = false;
  private lastPortAttachedAt: number | null = null;
  private replaceCount = 0;
  private readonly eventListeners = new ListenerSet<[message: unknown]>();
  private readonly portHealthListeners = new ListenerSet<[AgentPortHealth]>();

  private readonly tracker = createRequestTracker<object, ControlRequestMessage, unknown>({
    buildEnvelope: (requestId, call) =>
      checked(ControlRequestMessage, { event: "control.request", payload: { ...call, requestId } }),
    send: (envelope) => this.enqueueOrSend(envelope),
    parseResult(message) {
      if (!isPlainObject(message) || message.event !== "control.result") return null;
      const { payload } = message;
      if (!isPlainObject(payload) || typeof payload.requestId !== "string") return null;
      return { requestId: payload.requestId, settle: (entry) => entry.resolve(payload) };
    },
    timeoutMs: CONTROL_TIMEOUT_MS,
    timeoutError: ({ requestId }) => {
      // The caller is about to see a failure, so the request must not be carried out later.
      this.withdraw((queued) => "payload" in queued && queued.payload.requestId === requestId);
      return new AgentTransportError("TIMEOUT", { requestId });
    },
    onSizeChange: () => this.emitPortHealth(),
  });

  constructor(private readonly log: Logger) {}

  /** Replaces any earlier port and sends what has waited. Ends the degraded state, but not an unavailable context. */
  setPort(port: Port): void {
    const hadPort = this.port !== null;
    const { replaceCount, prePortQueue } = this;
    this.log.info("[AgentPortClient:setPort]", { hadPort, replaceCount, queued: prePortQueue.length });
    if (hadPort) {
      this.replaceCount++;
      this.dropPort();
      this.tracker.rejectAll(new AgentTransportError("AGENT_EXIT", { message: "Agent restarted" }));
    }
    this.port = port;
    this.degraded = false;
    this.lastPortAttachedAt = Date.now();
    port.on("message", this.onMessage);
    this.flushQueue(port);
    this.emitPortHealth();
  }

  /** Also drops a port that came while the context was unavailable already. */
  setContextUnavailable(message = SWITCHING): void {
    if (this.contextUnavailable && !this.port) return;
    this.contextUnavailable = true;
    this.dropPort();
    this.failWaiting(message);
  }

  setContextAvailable(): void {
    if (!this.contextUnavailable) return;
    this.contextUnavailable = false;
    this.emitPortHealth();
  }

  setDegraded(): void {
    this.log.warn("[AgentPortClient:setDegraded]", { queued: this.prePortQueue.length });
    this.degraded = true;
    this.failWaiting(DEGRADED);
  }

  /** Fails the open control requests and the queued chat requests, and forgets the rest of the queue. */
  failWaiting(message: string): void {
    for (const queued of this.prePortQueue.splice(0)) this.refuseChatRequest(queued, message);
    this.tracker.rejectAll(new AgentTransportError("AGENT_NOT_READY", { message }));
  }

  /** A refusal by the agent is an answer with `ok` false; only the transport's failures reject. */
  dispatch = async <Resource extends ControlResource, Action extends ControlActionOf<Resource>>(
    call: ControlCall<Resource, Action>,
  ): Promise<ControlResponse<Resource, Action>> => {
    const message = this.reasonNotToSend();
    if (message) throw new AgentTransportError("AGENT_NOT_READY", { message });
    // Pages check the answer's data against the record they expect.
    return (await this.tracker.request(call)) as ControlResponse<Resource, Action>;
  };

  /** Posts, queues or drops the message. The returned function takes it back, should it still be waiting. */
  sendOneWay(message: PagePortMessage): () => void {
    const reason = this.reasonNotToSend();
    if (reason === QUEUE_FULL) {
      this.log.error(
        `[AgentPortClient:sendOneWay] prePortQueue is full! drop fire-and-forget message: ${message.type}`,
      );
    }
    if (reason) this.refuseChatRequest(message, reason);
    else this.postOrQueue(message, "[AgentPortClient:sendOneWay]", { queued: this.prePortQueue.length });
    return () => this.withdraw((queued) => queued === message);
  }

  getPortHealth = (): AgentPortHealth => ({
    connected: this.port !== null,
    degraded: this.degraded,
    prePortQueue: this.prePortQueue.length,
    inFlightRequests: this.tracker.size,
    listeners: this.eventListeners.size,
    lastPortAttachedAt: this.lastPortAttachedAt,
    replaceCount: this.replaceCount,
  });

  onPortHealthChanged = (listener: (health: AgentPortHealth) => void): (() => void) =>
    this.portHealthListeners.add(listener);

  /** Hears every message that answers no open control request. */
  onEvent(listener: (message: unknown) => void): () => void {
    const remove = this.eventListeners.add(listener);
    this.emitPortHealth();
    return () => {
      remove();
      this.emitPortHealth();
    };
  }

  /** Only `type` is looked at: whoever relies on a message checks it. */
  onTypedEvent<Type extends AgentPortMessageType>(
    type: Type,
    listener: (message: AgentPortMessageOf<Type>) => void,
  ): () => void {
    return this.onEvent((message) => {
      if (isPlainObject(message) && message.type === type) listener(message as AgentPortMessageOf<Type>);
    });
  }

  private readonly onMessage = (message: unknown): void => {
    if (!this.tracker.handleMessage(message)) this.eventListeners.emit(message);
  };

  private reasonNotToSend(): string | null {
    if (this.degraded) return DEGRADED;
    if (this.contextUnavailable) return SWITCHING;
    return !this.port && this.prePortQueue.length >= QUEUE_LIMIT ? QUEUE_FULL : null;
  }

  private enqueueOrSend(envelope: ControlRequestMessage): void {
    this.postOrQueue(envelope, "[AgentPortClient:enqueueOrSend]", { requestId: envelope.payload.requestId });
  }

  private postOrQueue(message: Outgoing, tag: string, details: object): void {
    this.log.info(tag, { hasPort: this.port !== null, ...details });
    if (this.port) {
      this.port.postMessage(message);
      return;
    }
    this.prePortQueue.push(message);
    this.log.info(`${tag} queued`, details);
    this.emitPortHealth();
  }

  private flushQueue(port: Port): void {
    this.log.info("[AgentPortClient:setPort] flushing", { queued: this.prePortQueue.length });
    for (const message of this.prePortQueue.splice(0)) {
      if ("payload" in message)
        this.log.info("[AgentPortClient:enqueueOrSend:flush]", { requestId: message.payload.requestId });
      else this.log.info("[AgentPortClient:sendOneWay:flush]");
      try {
        port.postMessage(message);
      } catch (error) {
        // Its sender has long returned, and the messages behind it are not to blame.
        this.log.error("[AgentPortClient:setPort] a queued message can't be posted", summarizeError(error));
        this.refuseChatRequest(message, "The request could not be posted");
      }
    }
  }

  private withdraw(matches: (queued: Outgoing) => boolean): void {
    const index = this.prePortQueue.findIndex(matches);
    if (index < 0) return;
    this.prePortQueue.splice(index, 1);
    this.emitPortHealth();
  }

  /** A chat request has no time-out of its own: without an answer its session would stay in progress for ever. */
  private refuseChatRequest(unsent: Outgoing, message: string): void {
    if ("payload" in unsent || unsent.type !== "chat-request") return;
    const { requestId, sessionId } = unsent;
    const refusal: AgentPortMessageOf<"chat-error"> = {
      type: "chat-error",
      requestId,
      ...(sessionId && { sessionId }),
      error: { code: "AGENT_NOT_READY", message, retryable: true },
    };
    // Like a real answer, never inside the call that asked.
    setTimeout(() => this.eventListeners.emit(refusal));
  }

  private dropPort(): void {
    this.port?.off("message", this.onMessage);
    this.port?.close();
    this.port = null;
  }

  private emitPortHealth(): void {
    if (this.portHealthListeners.size > 0) this.portHealthListeners.emit(this.getPortHealth());
  }
}
