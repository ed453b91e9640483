import type { Request, Unsettled } from "./channelKinds.ts";

export interface TelemetryChannels {
  "telemetry:track": Request<[request: { event_name: string; properties: Record<string, unknown> }]>;
  "dev-panel:logs-inventory": Request<Unsettled[], Unsettled>;
  "dev-panel:export-logs": Request<Unsettled[], Unsettled>;
}
