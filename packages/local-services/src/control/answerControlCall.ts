/*
 * Answers the control calls under `/__local/` by looking up method and path in a table and handing
 * the checked input to `Controls`. A proof request is answered first, without the token;
 * everything after it needs the token and must carry no Origin header. Whatever an operation gives
 * back becomes JSON, or a 204 when it is undefined. Failures leave as a thrown `Refusal`, which
 * the listener turns into an answer.
 */
import { createHmac } from "node:crypto";
import { anyFields, openRecord, z } from "@korvane/protocol";
import { type Answer, bytes, json, NO_CONTENT, Refusal } from "../http/answers.ts";
import { Fault } from "../http/Faults.ts";
import type { ServiceRequest } from "../http/ServiceRequest.ts";
import { NewNotification } from "../routes/notifications.ts";
import { NewRelease } from "../routes/releases.ts";
import { ClockChange, type Controls, Who } from "./Controls.ts";

/**
 * Query values arrive as text, so the numbers are coerced: `?count=3` gives 3. Each field may be
 * left out.
 */
const CallQuery = openRecord({
  after: z.coerce.number(),
  service: z.string(),
  path: z.string(),
  count: z.coerce.number(),
  timeout: z.coerce.number(),
}).partial();
/**
 * Optional as a whole, because an empty body is parsed to undefined.
 */
const Reset = openRecord({ seed: z.enum(["default", "empty"]).optional() }).optional();

/**
 * The keys are matched exactly, without wildcards. `void` drops what `addFault` returns, so that
 * call ends in a 204.
 */
const OPERATIONS: Record<string, (controls: Controls, request: ServiceRequest) => unknown> = {
  "GET /__local/calls": (controls, request) => controls.calls(request.requireQuery(CallQuery)),
  "DELETE /__local/calls": (controls) => controls.clearCalls(),
  "GET /__local/wait": (controls, request) =>
    controls.wait(request.requireQuery(CallQuery)).catch((error: Error) => {
      // Without this, a wait that rejects would be answered as a 500.
      throw new Refusal(408, "TIMEOUT", error.message);
    }),
  "POST /__local/faults": (controls, request) => void controls.addFault(request.requireBody(Fault)),
  "DELETE /__local/faults": (controls) => controls.clearFaults(),
  "GET /__local/clock": (controls) => ({ now: controls.now() }),
  "POST /__local/clock": (controls, request) => controls.setClock(request.requireBody(ClockChange)),
  "GET /__local/state": (controls) => controls.state(),
  "PATCH /__local/state": (controls, request) => controls.patchState(request.requireBody(anyFields)),
  "POST /__local/reset": (controls, request) => controls.reset(request.requireBody(Reset)?.seed),
  "POST /__local/sign-in": (controls, request) => controls.signIn(request.requireBody(Who.optional())),
  "POST /__local/visit": (controls, request) => controls.visit(request.requireBody(Who.extend({ url: z.url() }))),
  "POST /__local/notify": (controls, request) => controls.notify(request.requireBody(NewNotification)),
  "POST /__local/release": (controls, request) => controls.release(request.requireBody(NewRelease)),
};

/** The controls over HTTP, for other processes that can read the token, and never for a web page. */
export async function answerControlCall(controls: Controls, token: string, request: ServiceRequest): Promise<Answer> {
  // Asked before the token is sent, so that it goes to no stranger who has taken the port.
  if (request.url.pathname === "/__local/proof") {
    // The process, the port and the caller's challenge are all part of what is signed, so a proof
    // fits only this combination.
    const question = `${process.pid} ${controls.port()} ${request.url.searchParams.get("challenge")}`;
    return bytes(createHmac("sha256", token).update(question).digest("hex"), "text/plain");
  }
  // The shell is given nothing but an address to post to, so the token may stand in the query.
  const given = request.header("x-local-token") ?? request.url.searchParams.get("token");
  if (given !== token || request.header("origin")) throw new Refusal(403, "PERMISSION_DENIED", "Not for this caller.");
  // The key holds a space, so no name inherited from `Object.prototype` can match it.
  const operation = OPERATIONS[`${request.method} ${request.url.pathname}`];
  if (!operation) throw new Refusal(404, "NOT_FOUND", "No such operation.");
  const result = await operation(controls, request);
  return result === undefined ? NO_CONTENT : json(result);
}
