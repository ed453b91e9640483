import type { Event, OneWay, Request, Unsettled } from "./channelKinds.ts";

export interface WindowChannels {
  "window:minimize": OneWay;
  "window:maximize": OneWay;
  "window:toggle-full-screen": OneWay;
  "window:get-full-screen": Request<[], boolean>;
  "window:full-screen-changed": Event<boolean>;
  "window:get-visibility": Request<[], boolean>;
  "window:visibility-changed": Event<boolean>;
  "window:close": OneWay;
  "window:close-behavior:get": Request<Unsettled[], Unsettled>;
  "window:close-behavior:set": Request<Unsettled[], Unsettled>;
  "file-preview:open": Event<string>;
  "plan:open": Event<Unsettled>;
}
