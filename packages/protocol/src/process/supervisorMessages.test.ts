/*
 * Tests the messages between processes by the paths at which a schema refuses them; an empty list
 * means that the message passes. Small builders add the wrapper, so a row shows only the part that
 * matters. Two rules get tests of their own: when a confirmation is allowed, and which text a
 * transport error has by default.
 */
import { expect, test } from "vitest";
import type { Check } from "../checkKit.ts";
import { START_TIME } from "../testing/builders.ts";
import { failingPathsOf, issuesOf } from "../testing/issuesOf.ts";
import { AgentTransportError } from "./AgentTransportError.ts";
import { ErrorReportIdentityMessage, HttpListenerMessage } from "./processMessages.ts";
import { SupervisorEventMessage } from "./supervisorEvents.ts";
import { SupervisorRequestMessage } from "./supervisorRequests.ts";
import { SupervisorResultMessage } from "./supervisorResults.ts";

const context = { accountId: "a", companyId: "c" };
const result = (fields: object) => ({
  event: "supervisor.result",
  payload: { requestId: "r", ok: true, result: fields },
});
/**
 * The surplus `extra` is in every request, so the rows that pass also show that the wrapper
 * tolerates unknown keys. Params are stricter: `force` is refused in the refresh row.
 */
const request = (action: string, params?: object) => ({
  event: "supervisor.request",
  extra: 1,
  payload: { action, requestId: "r", params },
});
/**
 * The payload is spread last, so a row can replace the default timestamp, as the one with an
 * offset does.
 */
const event = (payload: object) => ({ event: "supervisor.event", payload: { timestamp: START_TIME, ...payload } });
const ready = { type: "context.switch.ready", operationId: "o", phase: "ready", currentContext: context };
/**
 * Generation 0 is the lowest that passes, and null is the way to say that a name or an email isn't
 * known.
 */
const identity = (email: string | null) => ({
  type: "error-report.identity",
  generation: 0,
  identity: { ...context, email, name: null },
});

// 65535 is the highest port allowed, and 0 is refused because the range starts at 1. An email may
// be null but not empty. A noop result passes with a context and without one. The time with an
// offset is a valid instant, but `dateTime` doesn't accept that notation.
test.each<[string, Check, unknown, string[]]>([
  ["a listener on this machine", HttpListenerMessage, { type: "http.listener", host: "127.0.0.1", port: 65_535 }, []],
  ["any other listener", HttpListenerMessage, { type: "http.listener", host: "0.0.0.0", port: 0 }, ["host", "port"]],
  ["an identity without address", ErrorReportIdentityMessage, identity(null), []],
  ["an identity with an empty address", ErrorReportIdentityMessage, identity(""), ["identity.email"]],
  ["a switch", SupervisorRequestMessage, request("switchContext", context), []],
  [
    "a switch to a blank company",
    SupervisorRequestMessage,
    request("switchContext", { ...context, companyId: " " }),
    ["payload.params.companyId"],
  ],
  ["a refresh without params", SupervisorRequestMessage, request("ensureFreshSession"), []],
  [
    "a refresh with an unknown param",
    SupervisorRequestMessage,
    request("ensureFreshSession", { force: true }),
    ["payload.params"],
  ],
  ["an unload that did nothing", SupervisorResultMessage, result({ operationId: "o", status: "noop" }), []],
  ["a switch that did nothing", SupervisorResultMessage, result({ operationId: "o", status: "noop", context }), []],
  ["a session", SupervisorResultMessage, result({ status: "anonymous", accessToken: null }), []],
  ["a context event", SupervisorEventMessage, event(ready), []],
  [
    "a plugin event",
    SupervisorEventMessage,
    event({ type: "plugin.state_changed", name: "lark", state: "installed" }),
    [],
  ],
  [
    "a time with an offset",
    SupervisorEventMessage,
    event({ ...ready, timestamp: "2025-06-02T08:00:00+08:00" }),
    ["payload.timestamp"],
  ],
])("%s", (_, record, given, paths) => {
  expect(failingPathsOf(record, given)).toEqual(paths);
});

// One install job is enough even with no running session. With both counts at 0 the issue is
// reported at the result and not at a count, because the rule spans both fields.
test("a confirmation needs something that is running", () => {
  const confirmation = (runningInstallJobCount: number) =>
    result({
      operationId: "o",
      status: "confirmation_required",
      currentContext: context,
      targetContext: context,
      runningSessionCount: 0,
      runningInstallJobCount,
    });
  expect(issuesOf(SupervisorResultMessage, confirmation(1))).toEqual([]);
  expect(issuesOf(SupervisorResultMessage, confirmation(0))).toEqual([
    "payload.result: At least one running operation is required for confirmation",
  ]);
});

// Options are given but hold no message, so the fallback built from the code must apply while
// `requestId` is still kept.
test("a transport error without a message tells its code", () => {
  expect(new AgentTransportError("TIMEOUT", { requestId: "r" })).toMatchObject({
    name: "AgentTransportError",
    code: "TIMEOUT",
    requestId: "r",
    message: "Agent transport error: TIMEOUT",
  });
});
