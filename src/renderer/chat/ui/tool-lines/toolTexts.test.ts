/*
 * Pins down the small texts and lookups around a tool call: its status on a chip and on a process
 * line, durations, a turn's status label, the summary of raw arguments, and which tools are silent
 * or have an icon of their own.
 */
import { expect, test } from "vitest";
import { bindTranslate } from "../../../i18n/i18n.ts";
import { normalizeToolStatus, pickProcessStatus } from "../../runtime/tools/toolStatus.ts";
import { summarizeArgumentsText } from "./arguments/summarizeArgumentsText.ts";
import { GenericToolIcon, getToolIcon } from "./catalog/getToolIcon.ts";
import { isSilentTool } from "./catalog/silentTools.ts";
import { toolPresentationIcons as icons } from "./catalog/toolPresentationIcons.ts";
import { formatElapsedDuration, getExecutionStatusLabel } from "./executionStatusLabel.ts";

// The two functions differ in the third row: with status "running" and state "cancelled", the chip
// goes by the state and the line by the status. Without a status, both go by the state.
test.each([
  ["running", "output-available", "completed", "completed"],
  ["error", "output-available", "failed", "failed"],
  ["running", "cancelled", "cancelled", "running"],
  [undefined, "cancelled", "cancelled", "cancelled"],
  ["output-error", "input-available", "failed", "failed"],
  [undefined, "complete", "completed", "completed"],
  [undefined, undefined, "running", "running"],
])("status %s in state %s is %s on a chip and %s on a process line", (status, state, chip, line) => {
  expect([normalizeToolStatus(status, state), pickProcessStatus(status, state)]).toEqual([chip, line]);
});

test("durations leave out the units that are zero", () => {
  // Zero still reads "1s", and 61,999 ms drops its odd milliseconds. 86,580,000 ms is one day and
  // 180 seconds, so the hours are skipped: "1d 3m".
  const durations = [0, 61_999, 3_600_000, 86_580_000, 90_061_000].map(formatElapsedDuration);
  expect(durations).toEqual(["1s", "1m 1s", "1h", "1d 3m", "1d 1h 1m 1s"]);
});

test("a turn's status has a duration only where its text shows one", () => {
  const reasoned = getExecutionStatusLabel({ kind: "reasoning-complete", elapsedMs: 4000 });
  expect(reasoned).toMatchObject({ durationMs: 4000 });
  expect(bindTranslate("chat", "zh-CN")(reasoned.key, { duration: "4s" })).toBe("已思考 4s");
  expect(getExecutionStatusLabel({ kind: "waiting", elapsedMs: 4000 })).toEqual({ key: "message.waitingConfirmation" });
});

// Empty values, null included, give no summary. Of several fields the query is picked, not the
// first one, and long text is cut to 120 characters.
test.each([
  ["{}", ""],
  ["[]", ""],
  ["null", ""],
  ['{"limit":3,"query":"hose","site":"US"}', "hose"],
  ['"plain"', "plain"],
  ["[1, 2]", "[1, 2]"],
  ["x".repeat(300), "x".repeat(120)],
])("the arguments %s are summed up", (text, summary) => {
  expect(summarizeArgumentsText(text)).toBe(summary);
});

test("silent tools are known in any spelling, icons only by the name as given", () => {
  const names = ["TOOL_SEARCH", "tool_bm_wait", "AMAZONADSSPCAMPAIGNSLIST", "proposed_plan", "read", undefined];
  expect(names.map(isSilentTool)).toEqual([true, true, true, false, false, false]);
  // Capitals don't hinder "Sessions_List", but "tool_read" with its prefix gets the generic icon.
  const iconNames = ["tool_read", "Sessions_List", "sessions_send"];
  expect(iconNames.map(getToolIcon)).toEqual([GenericToolIcon, icons.ChatsCircleIcon, icons.ChatTextIcon]);
});
