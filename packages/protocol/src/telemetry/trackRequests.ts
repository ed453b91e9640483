import { anyFields, check, nonEmptyText, strictRecord } from "../checkKit.ts";
import * as z from "../z.ts";

export const TelemetryTrackRequest = strictRecord({ event_name: nonEmptyText, properties: anyFields });
export type TelemetryTrackRequest = z.infer<typeof TelemetryTrackRequest>;

/** How the agent process hands an event to the main process. */
export const AgentTelemetryMessage = strictRecord({
  type: z.literal("telemetry:track"),
  ...TelemetryTrackRequest.shape,
});
export type AgentTelemetryMessage = z.infer<typeof AgentTelemetryMessage>;

const RESERVED_KEYS = new Set([
  "user_id",
  "company_id",
  "display_name",
  "event_time",
  "app_version",
  "client_platform",
  "device_id",
]);

export function isAgentTelemetryMessage(message: unknown): message is AgentTelemetryMessage {
  return check(AgentTelemetryMessage, message).ok;
}

/** Who sent an event, from where and when is the main process's word alone. */
export function assertNoReservedTelemetryKeys(properties: Record<string, unknown>): void {
  const reserved = Object.keys(properties).find((key) => RESERVED_KEYS.has(key));
  if (reserved) throw new Error(`Telemetry property ${reserved} is reserved for Main`);
}
