import type { Request, Unsettled } from "./channelKinds.ts";

export interface DataTransferChannels {
  "data-transfer:scan-export": Request<[request: Unsettled], Unsettled>;
  "data-transfer:export": Request<[request: Unsettled], Unsettled>;
  "data-transfer:import": Request<[request: Unsettled], Unsettled>;
  "data-transfer:preflight-import": Request<[request: Unsettled], Unsettled>;
  "data-transfer:get-pending-renderer-preferences": Request<[], Unsettled>;
  "data-transfer:ack-pending-renderer-preferences": Request;
  "data-transfer:pick-export": Request<[], string | null>;
  "data-transfer:pick-import": Request<[], string | null>;
}
