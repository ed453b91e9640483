import type { Event, OneWay, Request, Unsettled } from "./channelKinds.ts";

export interface AuthChannels {
  "auth:open-login-browser": Request<Unsettled[], Unsettled>;
  "auth:getSnapshot": Request<Unsettled[], Unsettled>;
  "auth:getAppContext": Request<Unsettled[], Unsettled>;
  "auth:getRefreshToken": Request<Unsettled[], Unsettled>;
  "auth:getPendingDeepLinkRequest": Request<Unsettled[], Unsettled>;
  "auth:resolvePendingDeepLinkRequest": Request<Unsettled[], Unsettled>;
  "auth:ensureFreshSession": Request<Unsettled[], Unsettled>;
  "auth:switchCompany": Request<Unsettled[], Unsettled>;
  "auth:debugLogin": Request<Unsettled[], Unsettled>;
  "auth:logout": Request<Unsettled[], Unsettled>;
  "auth:report-profile": OneWay<Unsettled[]>;
  "diagnostics:company-switch:get": Request<Unsettled[], Unsettled>;
  "diagnostics:company-switch:ack": Request<Unsettled[], Unsettled>;
  "diagnostics:company-switch": Event<Unsettled>;
  "error-report:get-identity": Request<Unsettled[], Unsettled>;
  "error-report:identity": Event<Unsettled>;
  "auth:changed": Event<Unsettled>;
  "auth:expired": Event<Unsettled>;
  "auth:login-failed": Event<Unsettled>;
  "auth:login-activating": Event<Unsettled>;
  "auth:logout-complete": Event<Unsettled>;
  "auth:pending-deep-link-request": Event<Unsettled>;
  "appContext:switch": Event<Unsettled>;
  "deep-link": Event<string>;
}
