/*
 * Checks how a chain of errors is reduced to its texts, and which code and level a failed load is
 * reported with.
 */
import { expect, test, vi } from "vitest";
import { pageReporter } from "../../../telemetry/pageReporter.ts";
import { reportChatLoadFailure } from "./reportChatLoadFailure.ts";
import { summarizeErrorCauses } from "./summarizeErrorCauses.ts";

/**
 * Built from the inside out, so the first text is the outermost error.
 */
const chain = (...texts: string[]) =>
  texts.reduceRight<unknown>((cause, text) => new Error(text, { cause }), undefined);

test("causes are told once each, five at most, also when they run in a circle", () => {
  const circle = new Error("outer");
  // The blank message falls back to the name "Error", and the cause that leads back to the start
  // ends the walk.
  circle.cause = new Error(" ", { cause: circle });
  expect(summarizeErrorCauses(circle).causes).toEqual(["outer", "Error"]);
  // The second "a" adds no text and doesn't count towards the five, so the walk still reaches "e".
  expect(summarizeErrorCauses(chain(..."aabcdefg")).causes).toEqual([..."abcde"]);
  expect(summarizeErrorCauses({})).toEqual({ causes: [], summary: "" });
});

test.each([
  ["Unknown session: s1", "SESSION_NOT_FOUND", "warning"],
  ["getSnapshot timeout", "SNAPSHOT_TIMEOUT", "error"],
  ["SQLITE_BUSY: database is locked", "STORE_BUSY", "error"],
  ["something else", "UNKNOWN", "error"],
])("a session that doesn't load because of '%s' is reported as %s", (deepest, code, level) => {
  const report = vi.spyOn(pageReporter, "report");
  reportChatLoadFailure({ sessionId: "s1", error: chain("Chat query failed", deepest) });
  expect(report.mock.lastCall?.[1]).toMatchObject({ code, level, context: { sessionId: "s1", summary: deepest } });
});
