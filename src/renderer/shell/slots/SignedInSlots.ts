import type { ComponentType } from "react";
import type { ChatEnvironment } from "./ChatSlots.ts";

/** What is drawn for somebody who is signed in. Its code is fetched only then, and comes in one piece. */
export interface SignedInSlots {
  /** Mounted anew for every agent context: what must outlive that belongs in a store. */
  Workbench: ComponentType;
  /** Makes the transport (with `createFeedbackSyncHandler`) and the model catalog, and provides the chat and its runtime. */
  ChatProviders: ComponentType<ChatEnvironment>;
  NotificationsBootstrap: ComponentType;
  /** Lives beside the workbench, so that what somebody is writing outlives an agent restart. */
  FeedbackPanel: ComponentType;
  /** What is told and asked of the stores' browsers on every page. */
  BrowserNotices: ComponentType;
}
