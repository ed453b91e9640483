/*
 * Makes sample records for tests, all of one small story: a session with one turn about last
 * week's orders. Each maker merges the caller's fields over defaults that are built anew per call,
 * so a test may change its record without touching another's. The merge is shallow: a nested
 * object or list that is given replaces the whole default, and a key given as undefined overrides
 * it too. The shared ids make the records fit each other and the turns that TurnRecorder writes
 * with its own defaults.
 */
import type { BiDashboardReference } from "../boards/boardReference.ts";
import type { BiBoardSnapshot } from "../boards/boardSnapshot.ts";
import type { ActionApprovalPart } from "../chat/actionApprovals.ts";
import type { ChatArtifact } from "../chat/chatFiles.ts";
import { finalMessageIdOf } from "../chat/chatIds.ts";
import type { ChatMessage } from "../chat/chatMessages.ts";
import type { ChatSessionDetail, ChatSessionSummary } from "../chat/chatSessions.ts";
import type { DescribedModelOption } from "../chat/ModelOption.ts";
import type { PlanReview } from "../chat/planReviews.ts";
import type { WaitingCard, WaitingRequest } from "../chat/waitings.ts";
import type { InboxEventRecord } from "../control/inboxRecords.ts";
import type { ChatSnapshotResult } from "../port/chatAnswers.ts";
import type { ChatRequestMessage } from "../port/pageMessages.ts";

/**
 * Some defaults below spell this id out in file paths, so a change here has to be made there as
 * well.
 */
export const SESSION_ID = "session-1";
export const TURN_ID = "turn-1";
export const REQUEST_ID = "req_1748851200000_1";
export const STREAM_EPOCH = "epoch-1";
/**
 * In the form that toISOString writes, so the timestamp of a recorder's first envelope equals this
 * string exactly.
 */
export const START_TIME = "2025-06-02T08:00:00.000Z";

/** Each call makes a fresh valid record, with the given fields over the dull ones. */
const builder =
  <Built extends object>(usual: () => Built) =>
  (fields: Partial<Built> = {}): Built => ({ ...usual(), ...fields });

const makeModelOption = builder<DescribedModelOption>(() => ({
  modelRef: "auto",
  displayName: "Auto",
  multiplier: 1,
  capabilities: { text: true, image: true, toolCalling: true },
  availability: "available",
}));

export const makeChatRequest = builder<ChatRequestMessage>(() => ({
  type: "chat-request",
  requestId: REQUEST_ID,
  modelRef: "auto",
  modelDisplayName: "Auto",
  input: "How did the store do last week?",
  data: {},
}));

/**
 * The id is the one under which TurnRecorder streams the final answer of the same turn, so the
 * message can stand for that answer.
 */
export const makeChatMessage = builder<ChatMessage>(() => ({
  messageId: finalMessageIdOf(TURN_ID),
  turnId: TURN_ID,
  role: "assistant",
  parts: [{ type: "text", partId: "part-1", text: "Orders rose by 12%." }],
  createdAt: START_TIME,
}));

/**
 * A finished file, with no error and no links. The fields don't follow each other: another status
 * leaves the size, path and error fields as they are here.
 */
export const makeArtifact = builder<ChatArtifact>(() => ({
  artifactId: "artifact-1",
  turnId: TURN_ID,
  status: "ready",
  fileName: "orders.csv",
  mimeType: "text/csv",
  sizeBytes: 2048,
  filePath: "/sessions/session-1/orders.csv",
  downloadUrl: null,
  previewUrl: null,
  errorCode: null,
  errorMessage: null,
  createdAt: START_TIME,
  updatedAt: START_TIME,
}));

/**
 * The question turn in recordedTurns answers with the ids "card-1" and "us", so these must stay in
 * step with it.
 */
export const makeQuestionCard = builder<WaitingCard>(() => ({
  id: "card-1",
  index: 0,
  totalCount: 1,
  kind: "clarification",
  title: "Which marketplace?",
  selectionMode: "single",
  options: [
    { id: "us", label: "United States", isRecommended: true },
    { id: "de", label: "Germany" },
  ],
}));

/**
 * The same change as in the approval turn of recordedTurns, whose tool call names campaign-7 and a
 * daily budget of 35.
 */
export const makeApprovalCard = builder<ActionApprovalPart["preview"]>(() => ({
  id: "card-1",
  index: 0,
  totalCount: 1,
  kind: "approval",
  title: "Change the daily budget",
  actions: [
    { actionId: "allow_once", label: "Allow", style: "primary" },
    { actionId: "reject", label: "Reject" },
  ],
  content: [
    {
      targetObj: { targetObjName: "Summer sale", targetObjKey: "campaign-7" },
      targetItemList: [
        { itemKey: "field", itemName: "Field", itemValue: "Daily budget" },
        { itemKey: "oldValue", itemName: "Before", itemValue: "20" },
        { itemKey: "newValue", itemName: "After", itemValue: "35" },
      ],
    },
  ],
}));

/**
 * The choice sits in the card, with its own selectionMode and options; the fields of those names
 * at this level stay null.
 */
export const makeWaitingRequest = builder<WaitingRequest>(() => ({
  waitingId: "waiting-1",
  version: 1,
  waitingKind: "clarification",
  cards: [makeQuestionCard()],
  title: null,
  description: null,
  prompt: null,
  selectionMode: null,
  options: null,
  actions: null,
  requestedAt: START_TIME,
  expiresAt: null,
}));

/**
 * An approval before any decision: nothing decided, executed or reported, hence the nulls. cardId
 * repeats the id of the preview, so a test that gives a preview with another id has to give cardId
 * too.
 */
export const makeApprovalPart = builder<ActionApprovalPart>(() => ({
  type: "action-approval",
  partId: "approval-1",
  cardId: "card-1",
  toolCallId: "call-1",
  waitingId: "tool-action:1",
  executionId: null,
  version: 1,
  preview: makeApprovalCard(),
  authorizationStatus: "pending",
  authorizationReported: false,
  decidedAt: null,
  requestedAt: START_TIME,
  toolExecutionStatus: "not_started",
  detailRef: null,
}));

/**
 * Points at the final message of TURN_ID, which is the message that holds the plan in the plan
 * turn of recordedTurns.
 */
export const makePlanReview = builder<PlanReview>(() => ({
  reviewId: "review-1",
  sourceMessageId: finalMessageIdOf(TURN_ID),
  state: "awaiting_decision",
  interaction: { id: "interaction-1", state: "pending" },
  document: { filePath: "/sessions/session-1/plan.md", contentHash: "9f86d081", writable: true },
}));

/**
 * What the summary and the detail of a session have in common. It is a function so that each
 * record gets its own model object, and "as const" keeps values such as "completed" from widening
 * to string.
 */
const completedSession = () =>
  ({
    sessionId: SESSION_ID,
    title: "Last week's orders",
    titleSource: "auto",
    status: "completed",
    readonly: false,
    archived: false,
    model: makeModelOption(),
    updatedAt: START_TIME,
  }) as const;

export const makeSessionSummary = builder<ChatSessionSummary>(() => ({
  ...completedSession(),
  latestTurnStatus: "completed",
  projectId: null,
  projectName: null,
}));

/**
 * canSend, canStop and submitKind are written out to suit a completed session. A test that gives
 * another status has to give these as well.
 */
export const makeSessionDetail = builder<ChatSessionDetail>(() => ({
  ...completedSession(),
  authorizationPreference: "request_approval",
  readonlyReason: null,
  canSend: true,
  canStop: false,
  submitKind: "user_message",
  interruptReason: null,
  storeId: null,
  url: null,
  project: null,
  pageRefs: [],
  waiting: null,
  activeTurn: null,
  contextStripSummary: {
    artifactCount: 0,
    inputFileCount: 0,
    generatingArtifactCount: 0,
    latestArtifactId: null,
    latestInputFileId: null,
  },
  createdAt: START_TIME,
}));

/**
 * An empty snapshot at position 0, before a recorder's first numbered event, which has seq 1. The
 * epoch is the recorder's default, so such a turn can follow on from it.
 */
export const makeSnapshot = builder<ChatSnapshotResult>(() => ({
  type: "chat-snapshot-result",
  sessionId: SESSION_ID,
  streamEpoch: STREAM_EPOCH,
  atSeq: 0,
  replayAfterSeq: 0,
  asOf: START_TIME,
  detail: makeSessionDetail(),
  messages: [],
  turns: [],
  presentationTombstones: [],
}));

/**
 * The session title is a copy, and doesn't follow a title that a test gives to the session record.
 */
export const makeInboxEvent = builder<InboxEventRecord>(() => ({
  id: "inbox-1",
  sessionId: SESSION_ID,
  title: "Task completed",
  description: "Orders rose by 12%.",
  sessionTitleSnapshot: "Last week's orders",
  eventType: "completed",
  inboxStatus: "unread",
  createdAt: START_TIME,
  updatedAt: START_TIME,
}));

export const BOARD_URL = "https://console.example/bi/account-1/sales.md";

/**
 * Extract narrows the union to its board variant, so callers can read modules without checking
 * scope first.
 */
export const makeBoardSnapshot = builder<Extract<BiBoardSnapshot, { scope: "board" }>>(() => ({
  scope: "board",
  version: 1,
  board: { url: BOARD_URL },
  capturedAt: START_TIME,
  dataRevision: 0,
  filterEntries: [],
  modules: [
    {
      moduleId: "orders",
      title: "Orders",
      type: "metric",
      snapshot: { status: "ready", summary: "", values: [{ label: "Orders", value: "1,204" }] },
    },
  ],
}));

/**
 * The locator and the snapshot's board.url hold the same address. Overriding one leaves the other,
 * so a reference to another board needs both.
 */
export const makeBoardReference = builder<BiDashboardReference>(() => ({
  placeholderId: "board-1",
  title: "Sales",
  locatorType: "url",
  locator: BOARD_URL,
  context: makeBoardSnapshot(),
}));
