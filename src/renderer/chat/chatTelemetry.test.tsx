/*
 * Sends one event through the chat's telemetry and checks what a configured sink receives.
 */
import { expect, test, vi } from "vitest";
import { configureTelemetrySinks } from "../telemetry/trackTelemetryEvent.ts";
import { chatTelemetry } from "./chatTelemetry.ts";

test("a chat event reaches the sinks in the catalog's spelling", () => {
  const sink = vi.fn();
  configureTelemetrySinks({ sink });
  // No stop source is given here, yet the sink must see "composer"; the null has to survive the
  // renaming.
  const properties = { sessionId: "s1", taskId: null, taskStage: "reasoning", elapsedMs: 12 };
  chatTelemetry.track({ name: "task_stopped", properties });
  expect(sink).toHaveBeenCalledExactlyOnceWith({
    name: "chat_task_stopped",
    properties: { session_id: "s1", task_id: null, task_stage: "reasoning", elapsed_ms: 12, stop_source: "composer" },
  });
});
