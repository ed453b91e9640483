import {
  parseTelemetryEvent,
  type TelemetryEventName,
  type TelemetryEventProperties,
} from "@korvane/protocol/telemetry";
import { pageReporter } from "./pageReporter.ts";

export interface RendererTelemetryEvent {
  name: TelemetryEventName;
  properties: Record<string, unknown>;
}

export type TelemetrySink = (event: RendererTelemetryEvent) => unknown;

let sinks: TelemetrySink[] = [];

/** Replaces the sinks. Until the page's entry has called this, events are checked and go nowhere. */
export function configureTelemetrySinks({ sink }: { sink: TelemetrySink | TelemetrySink[] }): void {
  sinks = [sink].flat();
}

/** Never throws: it is called in the middle of what the user asked for, and counting must not undo that. */
export function trackTelemetryEvent<Name extends TelemetryEventName>(
  name: Name,
  properties: TelemetryEventProperties<Name>,
): void {
  try {
    const event = { name, properties: parseTelemetryEvent(name, properties) };
    // A sink is called at once. Its failure, now or later, costs only its own copy of the event.
    for (const sink of sinks) new Promise((resolve) => resolve(sink(event))).catch(() => {});
  } catch (error) {
    pageReporter.report(error, {
      component: "telemetry",
      operation: "track",
      stage: "event_contract",
      code: "SCHEMA_PARSE_FAILED",
      kind: "contract_failure",
      // Once for each event's name: the same call goes wrong at every click.
      occurrenceId: name,
      context: { eventName: name },
    });
  }
}
