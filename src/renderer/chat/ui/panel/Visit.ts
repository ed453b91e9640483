import type { ChatPanelHostProps } from "../../../workbench/frame/regionSlots.ts";
import type { VisitComposer } from "./useVisitComposer.ts";

/** What a conversation gets from its visit. Streamed text doesn't change it. */
export interface Visit {
  host: ChatPanelHostProps;
  /** Null until the agent has given a new session its id. */
  sessionId: string | null;
  title: string | undefined;
  composer: VisitComposer;
  /** The session couldn't be loaded. */
  hasFailed: boolean;
}
