import { once } from "node:events";
import { createServer, type IncomingHttpHeaders, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { json } from "node:stream/consumers";
import type { ModelChunk } from "../ground/model/TurnModel.ts";

export interface WireMessage {
  role: string;
  content: unknown;
  tool_call_id?: string;
  tool_calls?: { id: string; function: { name: string; arguments: string } }[];
}

export interface ModelRequest {
  path: string;
  headers: IncomingHttpHeaders;
  model: string;
  /** On Anthropic's wire, the instructions stand beside them. */
  system?: unknown;
  messages: WireMessage[];
  /** None in the question for a title or for follow-ups. */
  tools?: { function: { name: string } }[];
}

export type ModelServer = Awaited<ReturnType<typeof startModelServer>>;

/** An AI gateway on this machine. What it answers is the test's to say. */
export async function startModelServer(answer: (request: ModelRequest, reply: Reply) => unknown) {
  const http = createServer(async (incoming, response) => {
    if (incoming.method === "GET") return server.list(response, incoming.url);
    const body = Object(await json(incoming));
    const request = { messages: body.input, ...body, path: incoming.url, headers: incoming.headers };
    server.requests.push(request);
    await answer(request, new Reply(response));
  });
  await once(http.listen(0, "127.0.0.1"), "listening");
  const server = {
    address: `http://127.0.0.1:${(http.address() as AddressInfo).port}/v1`,
    requests: [] as ModelRequest[],
    list: (response: ServerResponse, _path?: string): unknown =>
      response.end(JSON.stringify({ data: [{ id: "small" }, { id: "large" }] })),
    close: () => void http.close().closeAllConnections(),
  };
  return server;
}

/** Writes the chat-completions stream. */
export class Reply {
  #callCount = 0;

  constructor(readonly response: ServerResponse) {}

  /** The whole answer. */
  say(...chunks: (ModelChunk | string)[]): void {
    for (const chunk of chunks) this.write(chunk);
    this.finish(this.#callCount > 0 ? "tool_calls" : "stop");
  }

  write(chunk: ModelChunk | string): void {
    if (typeof chunk === "string") this.delta({ content: chunk });
    else if (chunk.kind === "text") this.delta({ content: chunk.delta });
    else if (chunk.kind === "reasoning") this.delta({ reasoning_content: chunk.delta });
    else {
      const index = this.#callCount++;
      const args = JSON.stringify(chunk.args);
      this.delta({
        tool_calls: [{ index, id: `x${index}`, function: { name: chunk.name, arguments: args.slice(0, 1) } }],
      });
      this.delta({ tool_calls: [{ index, function: { arguments: args.slice(1) } }] });
    }
  }

  delta(delta: object, finish_reason: string | null = null): void {
    this.event({ choices: [{ delta, finish_reason }] });
  }

  event(event: object): void {
    this.response.write(`data: ${JSON.stringify(event)}\n\n`);
  }

  finish(reason: string): void {
    this.delta({}, reason);
    this.response.end("data: [DONE]\n\n");
  }

  refuse(status: number, body: object = {}): void {
    this.response.writeHead(status).end(JSON.stringify(body));
  }
}
