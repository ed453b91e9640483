/*
 * Turns raw HTTP requests into calls of the services and writes their answers. The main listener
 * checks the host, sends control calls aside and applies the origin rules, while the site listener
 * skips all of that; both then meet in `serveCall`. There the route, the caller and a possible
 * fault are determined, the call is recorded, and the handler runs unless the fault prevents it.
 * Errors thrown outside a handler are answered by the listener's own catch.
 */
import type { IncomingMessage, RequestListener, ServerResponse } from "node:http";
import { setTimeout as delay } from "node:timers/promises";
import { TLSSocket } from "node:tls";
import { isLoopbackHost } from "@korvane/settings";
import type { HostRole, World } from "../World.ts";
import { type Answer, answerForError, json, NO_CONTENT, Refusal } from "./answers.ts";
import type { CallRecord } from "./CallRecord.ts";
import type { Faults } from "./Faults.ts";
import { findRoute, identifyCaller, type Service } from "./routing.ts";
import { ServiceRequest } from "./ServiceRequest.ts";

export interface ServerParts {
  world: World;
  services: Service[];
  record: CallRecord;
  faults: Faults;
  /** Beside the application's own and loopback origins. */
  allowedOrigins: string[];
  answerControlCall(request: ServiceRequest): Promise<Answer>;
}

export const APPLICATION_ORIGIN = "https://app.invalid";

/** What every service has in common: host names, cross-origin rules, the record of calls and faults. */
export function createRequestListener(parts: ServerParts): RequestListener {
  return (incoming, response) => {
    serve(parts, incoming, response).catch((error) => send(response, answerForError(error)));
  };
}

/** For what comes out of a tunnel. A marketplace has any name, and is called from any page. */
export function createSiteListener(parts: ServerParts): RequestListener {
  return (incoming, response) => {
    ServiceRequest.read(incoming)
      .then((request) => serveCall(parts, "site", request, response))
      .catch((error) => send(response, answerForError(error)));
  };
}

async function serve(parts: ServerParts, incoming: IncomingMessage, response: ServerResponse): Promise<void> {
  // Comes before the body is read, so a call to an unknown host is refused without waiting for its
  // body.
  const host = hostRoleOf(incoming, parts.world);
  const request = await ServiceRequest.read(incoming);
  // Control calls leave here, so they are neither recorded nor touched by faults: a fault on `*`
  // can still be removed.
  if (host === "api" && request.url.pathname.startsWith("/__local/")) {
    return send(response, await parts.answerControlCall(request));
  }
  allowOrigin(request, response, parts.allowedOrigins);
  // Preflights end here and neither fill the record nor use up a fault's `skip` and `times`.
  if (request.method === "OPTIONS") return send(response, NO_CONTENT);
  await serveCall(parts, host, request, response);
}

async function serveCall(parts: ServerParts, host: HostRole, request: ServiceRequest, response: ServerResponse) {
  const { world } = parts;
  // Replaces the date that Node would set, so clients see the world's clock.
  response.setHeader("date", new Date(world.now()).toUTCString());
  const route = findRoute(parts.services, host, request);
  const caller = identifyCaller(world, request);
  // Taken once per call, because taking it counts the match. It precedes the record, which stores
  // the fault, and the record precedes the delay, so a test can see a call that is still held up.
  const { fault, removal } = parts.faults.take(request, caller);
  const call = parts.record.add(request, { at: world.isoNow(), service: route?.service ?? "unknown", caller, fault });

  // Removing the fault aborts the delay; the rejection is swallowed and the call goes on at once.
  // With `ref: false` a long delay doesn't keep the process alive.
  if (fault?.delayMs) await delay(fault.delayMs, undefined, { ref: false, signal: removal }).catch(() => {});
  // The response stays open and the call's status stays null.
  if (fault?.hang) return;
  if (fault?.drop === "before") return void response.destroy();

  let answer: Answer;
  try {
    // A fault with a status takes the handler's place, so the handler's effects don't happen
    // either.
    if (fault?.status) answer = json(fault.body ?? { message: "A test asked for this failure." }, fault.status);
    else if (route) answer = await route.handler({ world, request, wildcards: route.wildcards });
    else throw new Refusal(404, "NOT_FOUND", `Nothing answers ${request.method} ${request.url.pathname}.`);
  } catch (error) {
    // Caught here and not in the listener, so that a refusal also gets its status into the record
    // and can still be dropped, cut or replaced.
    answer = answerForError(error);
  }
  // `call` is the object in the record itself. It is updated before anything is sent, so a client
  // that has its answer finds the status there.
  call.status = answer.status;
  world.save();

  // The handler has run by now, so its effects remain although the client gets no answer.
  if (fault?.drop === "after") response.destroy();
  else if (fault?.cut) sendHalf(response, answer);
  else send(response, { ...answer, body: fault?.raw ?? answer.body });
}

/** Refusing other names also keeps out a web page that has pointed its own name at this machine. */
function hostRoleOf({ headers, socket }: IncomingMessage, world: World): HostRole {
  const role = world.roleOf(headers.host, socket instanceof TLSSocket);
  if (!role) throw new Refusal(421, "UNKNOWN_HOST", `No service is called ${headers.host}.`);
  return role;
}

function allowOrigin(request: ServiceRequest, response: ServerResponse, allowedOrigins: string[]): void {
  const origin = request.header("origin");
  if (!origin) return;
  // An origin of `null` can't be parsed and so doesn't count as loopback.
  const isLoopback = URL.canParse(origin) && isLoopbackHost(new URL(origin).hostname);
  if (!isLoopback && origin !== APPLICATION_ORIGIN && !allowedOrigins.includes(origin)) {
    throw new Refusal(403, "PERMISSION_DENIED", `The origin ${origin} is not allowed.`);
  }
  // These stay on the response when `writeHead` adds its own, so errors from `serveCall` carry
  // them too and the page can read them.
  response.setHeader("vary", "Origin");
  response.setHeader("access-control-allow-origin", origin);
  response.setHeader("access-control-allow-headers", request.header("access-control-request-headers") ?? "");
  response.setHeader("access-control-allow-methods", "GET, POST, PUT, PATCH, DELETE");
  response.setHeader("access-control-allow-private-network", "true");
}

function send(response: ServerResponse, { status, headers, body }: Answer): void {
  response.writeHead(status, { "cache-control": "no-store", "x-content-type-options": "nosniff", ...headers });
  response.end(body);
}

function sendHalf(response: ServerResponse, { status, headers, body = "" }: Answer): void {
  const whole = Buffer.from(body);
  // The full length is announced but only half is sent, 5 bytes of 10 for example, so the client
  // can tell that the body is incomplete. The connection is destroyed in the callback, after the
  // write has been handled.
  response.writeHead(status, { ...headers, "content-length": whole.length });
  response.write(whole.subarray(0, whole.length >> 1), () => response.destroy());
}
