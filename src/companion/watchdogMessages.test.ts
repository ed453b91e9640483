/*
 * Feeds `parseDatagram` JSON envelopes that carry the expected token and the loopback address
 * unless a case replaces them. A datagram comes back either as one checked message or as nothing,
 * never in part.
 */
import { expect, test } from "vitest";
import { parseDatagram } from "./watchdogMessages.ts";

const snapshot = { type: "heartbeat", sequence: 1, sentAt: 5, phase: "running", stage: "ready", childProcesses: [] };
const parse = (datagram: object, address = "127.0.0.1") =>
  parseDatagram(Buffer.from(JSON.stringify({ token: "abc", ...datagram })), address, "abc");

test("a heartbeat is taken from this machine with this launch's token, without keys we don't know", () => {
  expect(parse({ snapshot: { ...snapshot, extra: 1 } })).toStrictEqual({ snapshot });
  // A list isn't taken for a lifecycle message, so the snapshot beside it still counts.
  expect(parse({ snapshot, lifecycle: [] })).toEqual({ snapshot });
  expect(parse({ snapshot }, "192.168.1.2")).toBeUndefined();
  expect(parseDatagram(Buffer.from("{"), "127.0.0.1", "abc")).toBeUndefined();
});

// Each case spoils one thing beside an otherwise valid snapshot. The unknown lifecycle type shows
// that a lifecycle object decides alone, with no falling back to the snapshot.
test.each([
  { snapshot, token: "ABC" },
  { snapshot, padding: "x".repeat(65_536) },
  { snapshot, lifecycle: { type: "unheard-of" } },
  { snapshot: { ...snapshot, threadpoolProbe: null } },
  { snapshot: { ...snapshot, shutdownReason: "crash" } },
  { snapshot: { ...snapshot, childProcesses: [{ pid: 0, role: "agent" }] } },
  { snapshot: { ...snapshot, childProcesses: [{ pid: -1, role: "agent" }] } },
])("datagram %# is dropped whole", (datagram) => {
  expect(parse(datagram)).toBeUndefined();
});

// -5 is raised to 0 and 60,000 cut to 5000. JSON drops an undefined key, so the last case is a
// message without a grace.
test.each([
  [60_000, 5000],
  [-5, 0],
  ["soon", 5000],
  [undefined, 5000],
])("a grace of %s is %s ms", (given, graceMs) => {
  const type = "system-resumed";
  expect(parse({ lifecycle: { type, graceMs: given } })).toEqual({ lifecycle: { type, graceMs } });
});
