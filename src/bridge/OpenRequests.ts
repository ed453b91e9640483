import { AgentTransportError, type ControlRequestMessage, type PagePortMessage } from "@korvane/protocol";

export type Outgoing = ControlRequestMessage | PagePortMessage;

export interface PortRequest {
  message: Outgoing;
  isAnswer(incoming: Record<string, unknown>): boolean;
  /** Without one, it is open until its answer comes or its port goes. */
  timeout?: { ms: number; message?: string; requestId?: string };
}

interface OpenRequest extends PortRequest {
  timer: ReturnType<typeof setTimeout> | undefined;
  resolve(answer: unknown): void;
  reject(error: unknown): void;
}

/** Everything that a window waits for on its port: control requests, questions about sessions, chat requests. */
export class OpenRequests {
  private readonly open = new Map<Outgoing, OpenRequest>();

  constructor(private readonly onDidEnd: (message: Outgoing) => void) {}

  get messages(): Outgoing[] {
    return [...this.open.keys()];
  }

  add(request: PortRequest): Promise<unknown> {
    const { message, timeout } = request;
    return new Promise((resolve, reject) => {
      const timer =
        timeout && setTimeout(() => this.fail(message, new AgentTransportError("TIMEOUT", timeout)), timeout.ms);
      this.open.set(message, { ...request, timer, resolve, reject });
    });
  }

  /** Ends every request that the message answers. False when there is none. */
  answer(incoming: Record<string, unknown>): boolean {
    const answered = [...this.open.values()].filter((request) => request.isAnswer(incoming));
    for (const { message } of answered) this.take(message)?.resolve(incoming);
    return answered.length > 0;
  }

  fail(message: Outgoing, error: unknown): void {
    this.take(message)?.reject(error);
  }

  /** Not those that are added meanwhile. */
  failAll(error: AgentTransportError): void {
    for (const message of this.messages) this.fail(message, error);
  }

  private take(message: Outgoing): OpenRequest | undefined {
    const request = this.open.get(message);
    if (!request) return undefined;
    clearTimeout(request.timer);
    this.open.delete(message);
    this.onDidEnd(message);
    return request;
  }
}
