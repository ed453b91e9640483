/*
 * Tells the page's errors apart by HTTP status and reports them to telemetry under a short code.
 */
import { useEffect } from "react";
import { HttpError } from "../../../shell/http/apiErrors.ts";
import { trackTelemetryEvent } from "../../../telemetry/trackTelemetryEvent.ts";

const hasStatus = (error: unknown, status: number) => error instanceof HttpError && error.status === status;
export const isForbiddenError = (error: unknown) => hasStatus(error, 403);
export const isNotFoundError = (error: unknown) => hasStatus(error, 404);

/** Counts each failure once, however often the page is drawn with it. */
export function useChannelErrorReport(channel: "http" | "agent", error: unknown): void {
  useEffect(() => {
    if (error) trackTelemetryEvent("appstore_channel_error", { channel, code: channelErrorCode(error) });
  }, [channel, error]);
}

export function channelErrorCode(error: unknown): string {
  // `Object` lets `null` and `undefined` through without a throw. A numeric `code` is passed over,
  // so an `HttpError` with status 500 and no text code gives `HTTP_500`.
  const { code } = Object(error);
  if (typeof code === "string" && code.trim()) return code;
  return error instanceof HttpError ? `HTTP_${error.status}` : "UNKNOWN";
}
