import type {
  AgentPortMessage,
  AgentUiLocale,
  AppContext,
  ChatMessage,
  ChatRequestMessage,
  ChatRunEvent,
  PagePortMessage,
  WaitingRequest,
} from "@korvane/protocol";
import { createChannel, type Port } from "@korvane/shell/helper";
import type { StandIns } from "../features/StandIns.ts";
import type { ParentLine } from "../ground/surroundings/keepEarlyMessages.ts";
import { MainLine } from "../ground/surroundings/MainLine.ts";
import type { Surroundings } from "../ground/surroundings/Surroundings.ts";
import { ContextSupervisor } from "./ContextSupervisor.ts";

export interface TurnOutcome {
  sessionId: string;
  /** The turn's so far, that of the user included. */
  messages: ChatMessage[];
  /** What the agent asks before it goes on. */
  waiting: Pick<WaitingRequest, "waitingId" | "version" | "cards"> | null;
}

interface TurnOptions {
  signal?: AbortSignal;
  onEvent?(event: ChatRunEvent): void;
}

/**
 * The agent inside another process, which takes the place of its windows. It keeps one account and company loaded. No
 * second process may use its home.
 */
export class EmbeddedAgent {
  readonly #main: MainLine;
  readonly #supervisor: ContextSupervisor;
  readonly #port: Port;
  readonly #questions = new Set<{ hear(message: AgentPortMessage): void; reject(reason: Error): void }>();

  constructor(parent: ParentLine, surroundings: Surroundings, standIns: StandIns | undefined, context: AppContext) {
    this.#main = new MainLine(parent, surroundings);
    this.#supervisor = new ContextSupervisor(this.#main, surroundings, standIns);
    const loaded = this.#supervisor.serve({ action: "switchContext", requestId: "load", params: context });
    if (loaded && "error" in loaded && loaded.error) throw new Error(loaded.error.message);
    parent.listen((message) => this.#main.receive(message));

    const [ownEnd, agentEnd] = createChannel();
    this.#port = ownEnd;
    ownEnd.on("message", (message: AgentPortMessage) => {
      for (const question of [...this.#questions]) question.hear(message);
    });
    ownEnd.on("close", () => {
      for (const question of this.#questions) question.reject(new Error("The agent has ended"));
    });
    const window = { type: "renderer:port", windowId: 1, context, contextLifecycleGeneration: 1 } as const;
    this.#supervisor.attachPort(window, agentEnd);
  }

  speak(uiLocale: AgentUiLocale): void {
    const payload = { requestId: "speak", resource: "preference", action: "update", params: { uiLocale } };
    this.#port.postMessage({ event: "control.request", payload });
  }

  /** The list of models may need the user's token, which the main process gives. */
  async readModels(): Promise<void> {
    const accessToken = await this.#main.ensureFreshSession({ reason: "embedded-agent" });
    this.#supervisor.serve({ action: "updateToken", requestId: "token", params: { accessToken } });
  }

  /** Resolves when the turn is over or asks something, and rejects when it failed. The signal stops it. */
  async run(request: ChatRequestMessage, { signal, onEvent }: TurnOptions = {}): Promise<TurnOutcome> {
    const { requestId } = request;
    let stop = () => {};
    let failure = "The turn was stopped";
    const answer = this.#ask(request, (message) => {
      if (!("requestId" in message) || message.requestId !== requestId) return undefined;
      if (message.type === "chat-error") throw new Error(message.error.message);
      if (message.type !== "chat-event") return undefined;
      const { event, sessionId } = message;
      stop = () => this.#port.postMessage({ type: "chat-cancel", requestId, sessionId } satisfies PagePortMessage);
      if (signal?.aborted) stop();
      onEvent?.(event);
      if (event.type === "RUN_ERROR") failure = event.message;
      if (event.type === "TURN_FINALIZED" && event.status !== "completed") throw new Error(failure);
      if (event.type === "WAITING_REQUESTED") return { sessionId, waiting: event };
      return event.type === "TURN_FINALIZED" ? { sessionId, waiting: null } : undefined;
    });
    signal?.addEventListener("abort", () => stop(), { once: true });
    const { sessionId, waiting } = await answer;
    return { sessionId, waiting, messages: await this.#lastTurnOf(sessionId) };
  }

  /** Ends what runs as interrupted, and closes the store. */
  close(): void {
    this.#supervisor.close();
    this.#main.close();
  }

  #lastTurnOf(sessionId: string): Promise<ChatMessage[]> {
    return this.#ask({ type: "chat-snapshot-get", sessionId, turnLimit: 1 }, (message) => {
      if (message.type !== "chat-snapshot-result" || message.sessionId !== sessionId) return undefined;
      if ("error" in message) throw new Error(message.error.message);
      return message.messages;
    });
  }

  /** Posts the message and resolves with the first answer that `pick` finds; what that throws is the failure. */
  #ask<Answer>(message: PagePortMessage, pick: (message: AgentPortMessage) => Answer | undefined): Promise<Answer> {
    const questions = this.#questions;
    return new Promise<Answer>((resolve, reject) => {
      const question = {
        reject,
        hear(heard: AgentPortMessage) {
          try {
            const answer = pick(heard);
            if (answer === undefined) return;
            resolve(answer);
          } catch (error) {
            reject(error);
          }
          questions.delete(question);
        },
      };
      questions.add(question);
      this.#port.postMessage(message);
    });
  }
}
