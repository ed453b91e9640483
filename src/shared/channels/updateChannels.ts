/*
 * Types the update commands that a page sends and the notices that main sends back. The snapshot
 * request and the state event share one type, so a page can treat both alike.
 */
import type {
  ManualUpdateCheckResult,
  StartState,
  UpdateAvailableNotice,
  UpdateCommandResult,
  UpdateDiagnosticsExportResult,
  UpdateDownloadedNotice,
  UpdateDownloadProgress,
  UpdateErrorPayload,
  UpdateSnapshot,
} from "../update/updateRecords.ts";
import type { Event, OneWay, Request } from "./channelKinds.ts";

/**
 * Download and install need an object even when no session id is known: {} compiles, a call
 * without arguments doesn't.
 */
export interface UpdateChannels {
  "update:check": Request<[], ManualUpdateCheckResult>;
  "update:download": Request<[request: { updateSessionId?: string }], UpdateCommandResult>;
  "update:install": Request<[request: { updateSessionId?: string }], UpdateCommandResult>;
  "update:quit": Request;
  "update:available": Event<UpdateAvailableNotice>;
  "update:download-progress": Event<UpdateDownloadProgress>;
  "update:downloaded": Event<UpdateDownloadedNotice>;
  "update:error": Event<UpdateErrorPayload>;
  "update:get-snapshot": Request<[], UpdateSnapshot>;
  "update:state": Event<UpdateSnapshot>;
  "update:start-state": OneWay<[state: StartState]>;
  "update:is-on-trial": Request<[], boolean>;
  "update:export-diagnostics": Request<[], UpdateDiagnosticsExportResult>;
}
