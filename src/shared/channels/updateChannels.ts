import type { Event, Request, Unsettled } from "./channelKinds.ts";

export interface UpdateChannels {
  "update:check": Request<[], Unsettled>;
  "update:download": Request<[request: { updateSessionId: string }], Unsettled>;
  "update:install": Request<[request: { updateSessionId: string }], Unsettled>;
  "update:quit": Request;
  "update:available": Event<Unsettled>;
  "update:download-progress": Event<Unsettled>;
  "update:downloaded": Event<Unsettled>;
  "update:error": Event<Unsettled>;
  "update:get-snapshot": Request<[], Unsettled>;
  "update:state": Event<Unsettled>;
  "update:export-diagnostics": Request<[], Unsettled>;
}
