/*
 * Turns an unchecked track request into an analytics event and hands it to the sink. The request's
 * shape, its reserved keys and the event's own properties are checked in that order, and after
 * that the context is asked for. A failed check is logged as a rejection and a lacking context as
 * a drop, while a failed delivery leaves no trace.
 */
import { checked } from "@korvane/protocol";
import { assertNoReservedTelemetryKeys, parseTelemetryEvent, TelemetryTrackRequest } from "@korvane/protocol/telemetry";
import type { Logger } from "#shared/logging/Logger.ts";
import type { AnalyticsSink } from "./createAnalyticsSink.ts";

export type TelemetrySource = "main" | "renderer" | "agent";

export interface TelemetryService {
  /** Takes a `TelemetryTrackRequest`, and checks that it is one. Never throws: a wrong event is logged. */
  track(source: TelemetrySource, request: unknown): void;
}

export interface TelemetryContext {
  userId: string;
  companyId: string;
  userProperties: Record<string, unknown>;
}

export interface TelemetryClientOptions {
  /**
   * Asked once per event, after the checks. Null drops the event with a warning.
   */
  getContext: () => TelemetryContext | null;
  clientPlatform: string;
  /**
   * An empty string leaves device_id out of the event.
   */
  deviceId: () => string;
  sink: AnalyticsSink;
  logger: Pick<Logger, "warn">;
  now?: () => number;
}

/** The only way by which an analytics event leaves the machine. */
export function createTelemetryClient(options: TelemetryClientOptions): TelemetryService {
  const { getContext, clientPlatform, sink, logger, now = Date.now } = options;

  function send(source: TelemetrySource, request: unknown): void {
    const { event_name: eventName, properties: given } = checked(TelemetryTrackRequest, request);
    // Comes before the event's own check, so a request that sets company_id is refused for that
    // even when its event name is unknown.
    assertNoReservedTelemetryKeys(given);
    const properties = parseTelemetryEvent(eventName, given);
    const context = getContext();
    if (!context) {
      logger.warn("[telemetry] event dropped without active context", { eventName, source });
      return;
    }
    const { userId, companyId, userProperties } = context;
    // Read once, so the event's time and its event_time property agree.
    const eventTime = now();
    const deviceId = options.deviceId();
    // The given properties are spread first, so the values added after them win under the same
    // name.
    const event = {
      eventName,
      eventTime,
      userId,
      groups: { company_id: companyId },
      properties: {
        ...properties,
        client_platform: clientPlatform,
        company_id: companyId,
        event_time: eventTime,
        ...(deviceId && { device_id: deviceId }),
      },
      userProperties,
    };
    // Without a key or a network every event fails, and none is worth a line in the log.
    sink.send(event).catch(() => {});
  }

  return {
    track(source, request) {
      try {
        send(source, request);
      } catch (error) {
        // Anything can be thrown, so a value that isn't an Error is logged as "unknown".
        const { name, message } = error instanceof Error ? error : { name: "unknown", message: "unknown" };
        const eventName = telemetryEventName(request);
        logger.warn("[telemetry] event rejected", { eventName, source, errorType: name, reason: message });
      }
    },
  };
}

/**
 * Works on a request that may have failed its shape check: an event_name of "" gives "", while 7,
 * or a request that is no object, gives "unknown".
 */
function telemetryEventName(request: unknown): string {
  const name = typeof request === "object" && request !== null && "event_name" in request && request.event_name;
  return typeof name === "string" ? name : "unknown";
}
