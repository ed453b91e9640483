import {
  type AgentPortMessage,
  type AgentPortMessageOf,
  type AgentPortMessageType,
  AgentTransportError,
  type ControlActionOf,
  type ControlCall,
  ControlRequestMessage,
  type ControlResource,
  type ControlResponse,
  checked,
  isPlainObject,
  type PagePortMessage,
} from "@korvane/protocol";
import type { Port } from "@korvane/shell/bridge";
import type { AgentPortHealth } from "#shared/agent/agentStates.ts";
import { ListenerSet } from "#shared/ListenerSet.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import { summarizeError } from "#shared/logging/summarizeError.ts";
import { OpenRequests, type Outgoing, type PortRequest } from "./OpenRequests.ts";

const CONTROL_TIMEOUT_MS = 30_000;
const QUEUE_LIMIT = 100;

export const SWITCHING = "Agent context is switching";
const DEGRADED = "Agent is in degraded state";
const QUEUE_FULL = "Pre-port request queue is full";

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
  private readonly open = new OpenRequests((ended) => {
    // Whoever has seen a request fail must not have it carried out later.
    const index = this.prePortQueue.indexOf(ended);
    if (index >= 0) this.prePortQueue.splice(index, 1);
    this.emitPortHealth();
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
      this.open.failAll(new AgentTransportError("AGENT_EXIT", { message: "Agent restarted" }));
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

  /** Fails every open request, and forgets the rest of the queue. */
  failWaiting(message: string): void {
    this.prePortQueue.length = 0;
    this.open.failAll(new AgentTransportError("AGENT_NOT_READY", { message }));
    this.emitPortHealth();
  }

  /** Ends with the answer, which nobody has checked yet, or with the reason why none will come. */
  async request<Answer>(request: PortRequest): Promise<Answer> {
    const reason = this.reasonNotToSend();
    if (reason) throw new AgentTransportError("AGENT_NOT_READY", { message: reason });
    const answer = this.open.add(request);
    try {
      this.postOrQueue(request.message);
    } catch (error) {
      this.open.fail(request.message, error);
    }
    this.emitPortHealth();
    return (await answer) as Answer;
  }

  /** A refusal by the agent is an answer with `ok` false; only the transport's failures reject. */
  dispatch = async <Resource extends ControlResource, Action extends ControlActionOf<Resource>>(
    call: ControlCall<Resource, Action>,
  ): Promise<ControlResponse<Resource, Action>> => {
    const requestId = crypto.randomUUID();
    const { payload } = await this.request<{ payload: ControlResponse<Resource, Action> }>({
      message: checked(ControlRequestMessage, { event: "control.request", payload: { ...call, requestId } }),
      isAnswer: ({ event, payload }) =>
        event === "control.result" && isPlainObject(payload) && payload.requestId === requestId,
      timeout: { ms: CONTROL_TIMEOUT_MS, requestId },
    });
    return payload;
  };

  /** Posts, queues or drops a message whose answer nobody waits for. */
  sendOneWay(message: PagePortMessage): void {
    const reason = this.reasonNotToSend();
    if (reason === QUEUE_FULL) {
      this.log.error(
        `[AgentPortClient:sendOneWay] prePortQueue is full! drop fire-and-forget message: ${message.type}`,
      );
    }
    if (!reason) this.postOrQueue(message);
  }

  /** Tells the listeners what the agent can't. */
  answerInAgentsPlace(message: AgentPortMessage): void {
    this.eventListeners.emit(message);
  }

  getPortHealth = (): AgentPortHealth => ({
    connected: this.port !== null,
    degraded: this.degraded,
    prePortQueue: this.prePortQueue.length,
    inFlightRequests: this.open.messages.filter(isControl).length,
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
    const isControlAnswer = isPlainObject(message) && this.open.answer(message) && message.event === "control.result";
    if (!isControlAnswer) this.eventListeners.emit(message);
  };

  private reasonNotToSend(): string | null {
    if (this.degraded) return DEGRADED;
    if (this.contextUnavailable) return SWITCHING;
    return !this.port && this.prePortQueue.length >= QUEUE_LIMIT ? QUEUE_FULL : null;
  }

  private postOrQueue(message: Outgoing): void {
    const [tag, details] = isControl(message)
      ? ["[AgentPortClient:enqueueOrSend]", { requestId: message.payload.requestId }]
      : ["[AgentPortClient:sendOneWay]", { queued: this.prePortQueue.length }];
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
      if (isControl(message))
        this.log.info("[AgentPortClient:enqueueOrSend:flush]", { requestId: message.payload.requestId });
      else this.log.info("[AgentPortClient:sendOneWay:flush]");
      try {
        port.postMessage(message);
      } catch (error) {
        // The messages behind it are not to blame.
        this.log.error("[AgentPortClient:setPort] a queued message can't be posted", summarizeError(error));
        this.open.fail(message, error);
      }
    }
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

function isControl(message: Outgoing): message is ControlRequestMessage {
  return "payload" in message;
}
