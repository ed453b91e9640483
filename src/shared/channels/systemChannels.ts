import type { AppIdentity } from "../AppIdentity.ts";
import type { Event, Request, Unsettled } from "./channelKinds.ts";

export interface SystemChannels {
  "system:get-locale": Request<[], string>;
  "system:get-app-identity": Request<[], AppIdentity>;
  "system:keep-awake:get-enabled": Request<Unsettled[], Unsettled>;
  "system:keep-awake:set-enabled": Request<Unsettled[], Unsettled>;
  "system:inbox-notifications:get-enabled": Request<Unsettled[], Unsettled>;
  "system:inbox-notifications:set-enabled": Request<Unsettled[], Unsettled>;
  "system:inbox-notifications:set-locale": Request<Unsettled[], Unsettled>;
  "system:inbox-notifications:sync": Request<Unsettled[], Unsettled>;
  "system:inbox-notifications:get-context": Request<Unsettled[], Unsettled>;
  "system:inbox-notifications:context-changed": Event<Unsettled>;
  "system:inbox-notifications:announce": Request<Unsettled[], Unsettled>;
  "system:inbox-notifications:peek-open-target": Request<Unsettled[], Unsettled>;
  "system:inbox-notifications:ack-open-target": Request<Unsettled[], Unsettled>;
  "system:inbox-notifications:open-target-available": Event<Unsettled>;
}
