/*
 * Posts one analytics event per request to Amplitude's HTTP API. The settings are checked at each
 * send and not at creation, so a sink without a key can be built, and its sends reject before any
 * request is made.
 */
import type { ServiceSettings } from "@korvane/settings";

export interface TelemetrySinkEvent {
  eventName: string;
  eventTime: number;
  userId: string;
  groups: { company_id: string };
  properties: Record<string, unknown>;
  userProperties: Record<string, unknown>;
}

export interface AnalyticsSink {
  /** Resolves when the service has accepted the event. Nothing is retried or queued. */
  send(event: TelemetrySinkEvent): Promise<void>;
}

const SEND_TIMEOUT_MS = 15_000;

export function createAnalyticsSink({ origin, key }: ServiceSettings["analytics"], post = fetch): AnalyticsSink {
  // A key of nothing but spaces counts as no key.
  const apiKey = key.trim();
  return {
    async send(event) {
      if (!apiKey) throw new Error("Amplitude API key is not configured");
      if (!origin.configured) throw new Error("The analytics address is not configured");
      const record = {
        event_type: event.eventName,
        time: event.eventTime,
        user_id: event.userId,
        groups: event.groups,
        event_properties: event.properties,
        user_properties: event.userProperties,
      };
      const response = await post(`${origin.url}/2/httpapi`, {
        method: "POST",
        headers: { "Content-Type": "application/json" },
        body: JSON.stringify({ api_key: apiKey, events: [record] }),
        signal: AbortSignal.timeout(SEND_TIMEOUT_MS),
      });
      // The answer's text isn't needed, and cancelling it frees the connection. It comes before
      // the status check so that a refusal frees it too.
      await response.body?.cancel();
      if (!response.ok) throw new Error(`Amplitude returned HTTP ${response.status}`);
    },
  };
}
