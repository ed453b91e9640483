import type { RefObject } from "react";
import type { ChatPanelHostProps } from "../../../workbench/frame/regionSlots.ts";
import type { PlanReviewResolution } from "./usePlanReviewResolution.ts";
import type { VisitComposer } from "./useVisitComposer.ts";

/** What a conversation gets from its visit. A recovery mounts the conversation anew; all of this stays. */
export interface Visit {
  host: ChatPanelHostProps;
  /** Null until the agent has given a new session its id. */
  sessionId: string | null;
  title: string | undefined;
  composer: VisitComposer;
  planResolution: RefObject<PlanReviewResolution | null>;
}
