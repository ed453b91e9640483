/*
 * Sends a page's messages over a port and turns the agent's replies into promises. The port
 * listener checks what arrives and sorts it into two mailboxes: control results into a private
 * one, the rest into `messages`. `send`, `query` and `control` post first and then wait for a
 * later message that fits; `run` builds on `send`, `answer` on `run`, and `snapshot` on `query`. A
 * wait rejects if nothing fitting comes within 30 seconds.
 */
import { randomUUID } from "node:crypto";
import {
  type AgentPortMessage,
  type AgentPortMessageOf,
  type AgentPortMessageType,
  type ChatEventMessage,
  type ChatRequestMessage,
  type ChatRunEventType,
  CheckError,
  type ControlActionOf,
  type ControlParams,
  type ControlResource,
  type ControlResponse,
  ControlResultMessage,
  checkAgentPortMessage,
  checked,
  isPlainObject,
  type PagePortMessage,
  type SuccessForm,
  type WaitingAnswer,
} from "@korvane/protocol";
import type { Port } from "@korvane/shell/helper";
import { answerFieldsFor, chatRequest, isLastWord, usualAnswersTo } from "./chatRequests.ts";
import { Mailbox } from "./Mailbox.ts";

/** Plays a page on its port, and checks every message of the agent. */
export class TestWindow {
  readonly messages = new Mailbox<AgentPortMessage>();
  readonly closed: Promise<void>;
  readonly #results = new Mailbox<ControlResultMessage["payload"]>();

  constructor(readonly port: Port) {
    this.closed = new Promise((resolve) => port.on("close", resolve));
    port.on("message", (data: unknown) => {
      // Control results are known by `event`, while the other messages are told apart by `type`,
      // so they are taken out before the general check.
      if (isPlainObject(data) && data.event === "control.result") {
        this.#results.add(checked(ControlResultMessage, data).payload);
        return;
      }
      const message = checkAgentPortMessage(data);
      if (!message.ok) throw new CheckError(message.issues);
      this.messages.add(message.value);
    });
  }

  get envelopes(): ChatEventMessage[] {
    return this.messages.all.filter((message) => message.type === "chat-event");
  }

  /** The next envelope of one of these types. */
  until(...types: ChatRunEventType[]): Promise<ChatEventMessage> {
    return this.messages.next(
      (message) => message.type === "chat-event" && types.includes(message.event.type) && message,
    );
  }

  /** Sends a chat request and resolves with its RUN_STARTED. A refusal rejects, with its code first. */
  async send(input: string | null, fields: Partial<ChatRequestMessage> = {}): Promise<ChatEventMessage> {
    const request = chatRequest(input, fields);
    this.port.postMessage(request);
    // Matching on the request id keeps the envelopes of another running request from being taken
    // for this one's start.
    const first = await this.messages.next(
      (message) =>
        (message.type === "chat-event" || message.type === "chat-error") &&
        message.requestId === request.requestId &&
        message,
    );
    if (first.type === "chat-error") throw new Error(`${first.error.code}: ${first.error.message}`);
    return first;
  }

  /** `send`, and then the envelope after which the agent has nothing more to say for that request. */
  async run(input: string | null, fields: Partial<ChatRequestMessage> = {}): Promise<ChatEventMessage> {
    // Taken before sending, because the last envelope may arrive before the code after `await`
    // goes on. With five messages held, the search starts at position 5 and still finds an ending
    // that is already there.
    const from = this.messages.all.length;
    const { requestId } = await this.send(input, fields);
    return this.messages.find(
      (message) => message.type === "chat-event" && message.requestId === requestId && isLastWord(message) && message,
      from,
    );
  }

  /**
   * Runs a request with no input text, only the answers and the fields drawn from the asking
   * envelope, and so resolves with the last envelope of that new request.
   */
  answer(asked: ChatEventMessage, answers: WaitingAnswer[] = usualAnswersTo(asked)): Promise<ChatEventMessage> {
    return this.run(null, { ...answerFieldsFor(asked), answers });
  }

  /** Resolves with the success form; the error form rejects, with its code first. */
  async query<Type extends AgentPortMessageType>(asked: PagePortMessage, answerType: Type) {
    this.port.postMessage(asked);
    // Matched by type alone, not by an id, so two queries for the same answer type must not
    // overlap: both would take the first answer.
    const answer = await this.messages.next((message) => message.type === answerType && message);
    if ("error" in answer) throw new Error(`${answer.error.code}: ${answer.error.message}`);
    return answer as SuccessForm<AgentPortMessageOf<Type>>;
  }

  snapshot(sessionId: string, range: { turnLimit?: number; beforeTurnId?: string } = {}) {
    return this.query({ type: "chat-snapshot-get", sessionId, ...range }, "chat-snapshot-result");
  }

  /**
   * Hands over whatever result comes, failed or not, where `query` would reject, so the caller has
   * to look at it. The request id keeps overlapping calls apart.
   */
  async control<Resource extends ControlResource, Action extends ControlActionOf<Resource>>(
    resource: Resource,
    action: Action,
    params: ControlParams<Resource, Action>,
  ): Promise<ControlResponse<Resource, Action>> {
    const requestId = randomUUID();
    this.port.postMessage({ event: "control.request", payload: { requestId, resource, action, params } });
    const result = await this.#results.next((result) => result.requestId === requestId && result);
    return result as ControlResponse<Resource, Action>;
  }
}
