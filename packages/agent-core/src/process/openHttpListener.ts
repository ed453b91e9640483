import { createHash, timingSafeEqual } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { json } from "node:stream/consumers";
import { check } from "@korvane/protocol";
import { FaultOrder, type PlayedFaults } from "../ground/surroundings/PlayedFaults.ts";

export interface HttpListener {
  host: "127.0.0.1";
  port: number;
  close(): void;
}

export async function openHttpListener(bearerToken: string, faults: PlayedFaults): Promise<HttpListener> {
  const server = createServer((request, response) => {
    if (!carriesToken(request, bearerToken)) response.writeHead(401).end();
    else if (request.url === "/health") response.end("ok");
    else if (request.url === "/test/fault" && request.method === "POST" && faults.areAllowed) {
      void takeFaultOrder(request, response, faults);
    } else response.writeHead(404).end();
  });
  const host = "127.0.0.1";
  await once(server.listen(0, host), "listening");
  return {
    host,
    port: (server.address() as AddressInfo).port,
    close: () => server.close().closeAllConnections(),
  };
}

function carriesToken(request: IncomingMessage, token: string): boolean {
  const digest = (text: string) => createHash("sha256").update(text).digest();
  return token !== "" && timingSafeEqual(digest(request.headers.authorization ?? ""), digest(`Bearer ${token}`));
}

async function takeFaultOrder(request: IncomingMessage, response: ServerResponse, faults: PlayedFaults) {
  const fault = check(FaultOrder, await json(request).catch(() => undefined));
  if (!fault.ok) response.writeHead(400).end();
  // Answered first: the order may be to exit.
  else response.writeHead(204).end(() => faults.order(fault.value));
}
