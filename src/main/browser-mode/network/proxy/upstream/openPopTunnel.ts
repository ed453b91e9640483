import { isIP, type Socket } from "node:net";
import { connect, type SecureContext } from "node:tls";
import { ProxyError } from "../ProxyError.ts";
import { whileOpening } from "./whileOpening.ts";

/** A store's point of presence: the proxy whose address a marketplace sees. */
export interface PopEndpoint {
  host: string;
  port: number;
  token: string;
}

export interface PopConnection extends PopEndpoint {
  address: string;
  secureContext: SecureContext;
  idleTimeoutMs?: number;
}

/** It wasn't reached, or isn't who it should be; unlike a refusal, which it has sent itself. */
export class PopConnectionError extends Error {}

const MAX_HEAD_BYTES = 64 * 1024;
const END_OF_HEAD = "\r\n\r\n";

/** Gives a socket whose next bytes are the target's. The token is sent only after the certificate has been checked. */
export function openPopTunnel(pop: PopConnection, target: string, signal: AbortSignal): Promise<Socket> {
  const { host, port, token, address, secureContext, idleTimeoutMs = 15_000 } = pop;
  const socket = connect({ host: address, port, secureContext, servername: isIP(host) ? undefined : host });
  socket.setTimeout(idleTimeoutMs, () => socket.destroy(new ProxyError("PoP connection timed out", "ETIMEDOUT")));
  socket.once("secureConnect", () => {
    socket.write(`CONNECT ${target} HTTP/1.1\r\nHost: ${target}\r\nProxy-Authorization: Bearer ${token}${END_OF_HEAD}`);
  });
  const opened = readConnectResponse(socket).then((statusCode) => {
    if (statusCode !== 200) throw new ProxyError(`PoP returned ${statusCode}`, "POP_HTTP_STATUS", statusCode);
    socket.setTimeout(0);
  });
  return whileOpening(socket, opened, signal);
}

/** Gives the status, and leaves what came behind the head in the socket. */
function readConnectResponse(socket: Socket): Promise<number> {
  return new Promise((resolve, reject) => {
    let gathered = Buffer.alloc(0);
    function readOn() {
      gathered = Buffer.concat([gathered, socket.read() ?? Buffer.alloc(0)]);
      const end = gathered.indexOf(END_OF_HEAD);
      if (end < 0) {
        if (gathered.length > MAX_HEAD_BYTES) reject(new Error("PoP CONNECT response headers exceed 64 KiB"));
        return;
      }
      socket.off("readable", readOn).off("error", fail).off("close", closeEarly);
      socket.unshift(gathered.subarray(end + END_OF_HEAD.length));
      resolve(Number(/^HTTP\/1\.\d (\d{3})/.exec(gathered.toString("latin1", 0, end))?.[1] ?? 0));
    }
    const fail = (cause: Error) => reject(new PopConnectionError("TLS to PoP failed", { cause }));
    const closeEarly = () => reject(new Error("PoP closed before completing CONNECT response"));
    socket.on("readable", readOn).on("error", fail).on("close", closeEarly);
  });
}
