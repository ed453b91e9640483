import type { ModelSwitchNotice } from "@korvane/protocol";
import type { UiMessage } from "../../../runtime/messages/UiMessage.ts";
import type { ChatSendPayload } from "../../../runtime/requests/ChatSendPayload.ts";
import type { LiveArtifact } from "../../../runtime/state/ChatRuntimeState.ts";
import type { ExecutionTimer } from "../../../runtime/state/executionTimer.ts";
import type { PendingProcessLine } from "./findPendingProcessLine.ts";

/** Rows are plain data, so one that equals the row before it needn't be drawn again. */
export interface ThreadRow {
  key: string;
  body: UserRow | TurnRow;
  /** The turn whose operation results follow this row. */
  resultsOfTurnId: string | undefined;
  offersRecommendations: boolean;
}

export interface UserRow {
  kind: "user";
  message: UiMessage;
  payload: ChatSendPayload | undefined;
  modelSwitch: ModelSwitchNotice | undefined;
  failed: boolean;
  offersRetry: boolean;
  isPlanning: boolean;
  /** Of its turn, when that was cut off before the assistant's first word. */
  cutOff: ExecutionTimer | undefined;
}

/** The assistant's messages of one turn in a row, or a single one that tells no turn. */
export interface TurnRow {
  kind: "turn";
  header: TurnHeader | undefined;
  /** Why its text was cut off where it ends. */
  cutOff: "stopped" | "failed" | undefined;
  /** Folds away under the header. Until the turn is finalized, the answer being written is part of it. */
  work: ShownMessage[];
  answers: ShownMessage[];
  /** The output files that no answer carries. */
  artifacts: readonly LiveArtifact[];
  pendingLine: PendingProcessLine["part"] | undefined;
}

export interface TurnHeader {
  execution: ExecutionTimer;
  waiting: boolean;
  finalized: boolean;
  wantsExpanded: boolean;
}

export interface ShownMessage {
  message: UiMessage;
  turnId: string | null;
  streaming: boolean;
  isCurrentTurn: boolean;
  sessionTerminal: boolean;
  cancelled: boolean;
  /** Whether it has the row with rating and copy. */
  offersActions: boolean;
  artifacts: readonly LiveArtifact[];
  /** Set when its text may propose a plan. */
  plan: PlanFacts | undefined;
}

export interface PlanFacts {
  turnFinalized: boolean;
  runFinished: boolean;
  editable: boolean;
  /** Only the latest plan is the one in the session's plan document. */
  readSessionPlanDocument: boolean;
}
