/*
 * Tests the catalog through the package's index: its size, its reserved names, and how strictly
 * events are parsed. `VALID` holds one accepted sample for each of several events; one test adds a
 * property to every sample, another spoils a single property, so a refusal can only come from that
 * change. The last tests cover unknown names and the shape of the agent's message.
 */
import { expect, test } from "vitest";
import {
  assertNoReservedTelemetryKeys,
  isAgentTelemetryMessage,
  parseTelemetryEvent,
  TelemetryEventCatalog,
} from "./index.ts";

/**
 * Several samples sit on a limit: `active_ms` of 1, `duration_ms` of 0 or 12.5, and an empty
 * `updateSessionId`.
 */
const VALID: Record<string, Record<string, unknown>> = {
  feedback_cancel: {},
  dashboard_search_submitted: { search_scope: "dashboard_tree", filter_count: 0, result_count: 2, has_result: true },
  chat_module_opened: { session_id: null, entry_source: "history", open_mode: "new", restored_from_history: false },
  inbox_batch_cleared: { clear_scope: "selected", message_count: 1, message_type_set: ["a"], has_pending_items: false },
  browser_usage_summary: { browser_variant: "store", store_id: "s", active_ms: 1, source: "browser_mode_extension" },
  desktop_handoff_iframe_loaded: { duration_ms: 12.5 },
  tab_close: { tab_type: "chat", tab_instance_id: "t", duration_ms: 0, close_source: "system", was_active: true },
  update_banner_shown: { variant: "failed", version: "2.0.0", updateSessionId: "" },
  brower_channel_console_entered: { store_id: "s", site: "US" },
};

// The number must be changed by hand whenever an event is added or removed.
test("the catalog has its 96 events, and none lists a property that the main process sets", () => {
  expect(Object.keys(TelemetryEventCatalog)).toHaveLength(96);
  for (const properties of Object.values(TelemetryEventCatalog)) assertNoReservedTelemetryKeys(properties);
});

test.each(Object.entries(VALID))("%s passes unchanged, but not with one more property", (name, properties) => {
  expect(parseTelemetryEvent(name, properties)).toEqual(properties);
  expect(() => parseTelemetryEvent(name, { ...properties, note: "private" })).toThrow("note");
});

// Each row is an event, the property to spoil and its bad value. For `session_id`, null is valid
// in the sample, yet undefined and an empty string are not.
test.each([
  ["dashboard_search_submitted", "filter_count", 1],
  ["chat_module_opened", "session_id", undefined],
  ["chat_module_opened", "session_id", ""],
  ["inbox_batch_cleared", "message_count", 0],
  ["inbox_batch_cleared", "message_type_set", []],
  ["browser_usage_summary", "active_ms", 0],
  ["browser_usage_summary", "store_name", null],
  ["desktop_handoff_iframe_loaded", "duration_ms", Number.NaN],
  ["tab_close", "duration_ms", 12.5],
  ["tab_close", "was_active", "true"],
  ["update_banner_shown", "version", ""],
])("%s refuses %s = %j", (name, key, value) => {
  // The error has to name the property, so a refusal for some other reason fails the test.
  expect(() => parseTelemetryEvent(name, { ...VALID[name], [key]: value })).toThrow(key);
});

// The first is spelled "brower" in the catalog. The second is inherited by every plain object, so
// it guards the own-key lookup.
test.each(["browser_store_started", "constructor"])("%s is no event", (name) => {
  expect(() => parseTelemetryEvent(name, {})).toThrow(`Unknown telemetry event ${name}`);
});

test("a message of the agent is an event only with exactly its three keys", () => {
  const message = { type: "telemetry:track", event_name: "feedback_cancel", properties: {} };
  const others = [{ ...message, id: 1 }, { ...message, type: "ready" }, null];
  expect([message, ...others].map(isAgentTelemetryMessage)).toEqual([true, false, false, false]);
});
