/*
 * Matches each page's prepare result to main's event by requestId, since an event has no answer.
 */
import type { Event, OneWay } from "./channelKinds.ts";

export interface LifecycleChannels {
  "chat:draft:prepare": Event<{ requestId: string }>;
  "chat:draft:prepare-result": OneWay<[result: { requestId: string; ok: boolean }]>;
  "chat:draft:release": Event<{ requestId: string }>;
}
