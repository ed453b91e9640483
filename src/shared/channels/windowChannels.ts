/*
 * Types the window controls, the state of the window and what is to be opened in it. Minimize,
 * maximize and close are one-way, so a page learns of no outcome from them.
 */
import type { CloseBehavior } from "../localData/closeBehavior.ts";
import type { Event, OneWay, Request } from "./channelKinds.ts";

export interface PlanOpenRequest {
  sessionId: string;
  sourceMessageId: string;
  title: string;
}

/**
 * Setting the close behavior answers with a behavior too, so the caller can show that one instead
 * of its own input.
 */
export interface WindowChannels {
  "window:minimize": OneWay;
  "window:maximize": OneWay;
  "window:toggle-full-screen": OneWay;
  "window:get-full-screen": Request<[], boolean>;
  "window:full-screen-changed": Event<boolean>;
  "window:get-visibility": Request<[], boolean>;
  "window:visibility-changed": Event<boolean>;
  "window:close": OneWay;
  "window:close-behavior:get": Request<[], CloseBehavior>;
  "window:close-behavior:set": Request<[behavior: CloseBehavior], CloseBehavior>;
  "file-preview:open": Event<string>;
  "plan:open": Event<PlanOpenRequest>;
}
