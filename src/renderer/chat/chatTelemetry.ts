/*
 * Translates the chat's events into the catalog's spelling and passes them on: names get the
 * prefix "chat_", and property keys go from camel case to snake case.
 */
import type { TelemetryEventProperties } from "@korvane/protocol/telemetry";
import { mapKeys, snakeCase } from "es-toolkit";
import { trackTelemetryEvent } from "../telemetry/trackTelemetryEvent.ts";

const EVENT_NAMES = [
  "module_opened",
  "message_sent",
  "task_stopped",
  "search_submitted",
  "session_archived",
  "session_deleted",
] as const;
type EventName = (typeof EVENT_NAMES)[number];

/**
 * Works through the key piece by piece: "elapsed_ms" splits into "elapsed" and "ms" and becomes
 * "elapsedMs". A key without an underscore stays as it is.
 */
type CamelCase<Key> = Key extends `${infer Head}_${infer Rest}` ? `${Head}${Capitalize<CamelCase<Rest>>}` : Key;
/**
 * Callers can't give stop_source, because the tracker fills it in itself.
 */
type Reported<Name extends EventName> = Omit<TelemetryEventProperties<`chat_${Name}`>, "stop_source">;

/** The analytics catalog's "chat_" events, in the chat's own spelling. */
export type ChatTelemetryEvent = {
  [Name in EventName]: {
    name: Name;
    properties: { [Key in keyof Reported<Name> as CamelCase<Key>]: Reported<Name>[Key] };
  };
}[EventName];

export interface ChatTelemetry {
  track(event: ChatTelemetryEvent): void;
}

export const chatTelemetry: ChatTelemetry = { track: trackChatTelemetryEvent };

function trackChatTelemetryEvent({ name, properties }: ChatTelemetryEvent): void {
  // Types don't hold at run time, so a name outside the list is dropped silently.
  if (!EVENT_NAMES.includes(name)) return;
  const renamed = mapKeys<Record<string, unknown>, string>(properties, (_value, key) => snakeCase(key));
  if (name === "task_stopped") renamed.stop_source = "composer";
  // The catalog checks the properties on their way out.
  trackTelemetryEvent(`chat_${name}`, renamed as TelemetryEventProperties<`chat_${EventName}`>);
}
