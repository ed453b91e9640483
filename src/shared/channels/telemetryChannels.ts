/*
 * Types the requests that hand over telemetry, take stock of the logs and export them. Tracking
 * answers with no value, unlike the two log requests.
 */
import type { TelemetryTrackRequest } from "@korvane/protocol/telemetry";
import type { LogExportRequest, LogExportResult, LogInventory, LogScope } from "../logging/logExportRecords.ts";
import type { Request } from "./channelKinds.ts";

export interface TelemetryChannels {
  "telemetry:track": Request<[request: TelemetryTrackRequest]>;
  "dev-panel:logs-inventory": Request<[scope: LogScope], LogInventory>;
  "dev-panel:export-logs": Request<[request: LogExportRequest], LogExportResult>;
}
