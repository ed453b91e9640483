import { EventEmitter } from "node:events";
import { KORVANE_BROWSER_EXTENSION_ID } from "@korvane/protocol";
import { errorMessage } from "#shared/errorMessage.ts";
import { CdpConnection, type CdpSocket } from "../connection/CdpConnection.ts";
import type { CdpFields } from "../connection/cdpFields.ts";

/** By method. A command without an entry stays unanswered; an entry that throws refuses it. */
export type ScriptedAnswers = Record<string, (params: CdpFields) => CdpFields | Promise<CdpFields>>;

export const OUR_WORKER = {
  targetId: "worker",
  type: "service_worker",
  url: `chrome-extension://${KORVANE_BROWSER_EXTENSION_ID}/background.js`,
};

/** For what a real browser can't be made to do on cue: odd messages, exact orders and times. */
export class ScriptedSocket extends EventEmitter implements CdpSocket {
  readonly sent: { id: number; method: string; params: CdpFields; sessionId?: string }[] = [];

  constructor(readonly answers: ScriptedAnswers = {}) {
    super();
  }

  send(text: string): void {
    const command = JSON.parse(text);
    this.sent.push(command);
    const answer = this.answers[command.method];
    if (!answer) return;
    Promise.resolve(command.params)
      .then(answer)
      .then(
        (result) => this.deliver({ id: command.id, result }),
        (error) => this.deliver({ id: command.id, error: { code: -32_000, message: errorMessage(error) } }),
      );
  }

  close(): void {
    this.emit("close");
  }

  deliver(message: unknown): void {
    this.emit("message", Buffer.from(JSON.stringify(message)));
  }

  event(method: string, params: unknown, sessionId?: string): void {
    this.deliver({ method, params, sessionId });
  }

  paramsOf(method: string): CdpFields[] {
    return this.sent.filter((command) => command.method === method).map(({ params }) => params);
  }
}

/** Sessions, discovery and an empty list of targets are answered unless `answers` says otherwise. */
export function connectToScriptedBrowser(answers: ScriptedAnswers = {}) {
  const socket = new ScriptedSocket({
    "Target.attachToTarget": ({ targetId }) => ({ sessionId: `session of ${targetId}` }),
    "Target.detachFromTarget": () => ({}),
    "Target.setDiscoverTargets": () => ({}),
    "Target.getTargets": () => ({ targetInfos: [] }),
    ...answers,
  });
  const listenerErrors: unknown[] = [];
  const connection = new CdpConnection(socket, (error) => listenerErrors.push(error));
  return { connection, socket, listenerErrors };
}

export function refuse(message: string): () => never {
  return () => {
    throw new Error(message);
  };
}
