/*
 * Plays scripted chat runs on timers and records what they produce, so that a later snapshot holds
 * what the events have already shown. Starting a run opens a turn and hands the steps of demoRun
 * to a timer chain. Each due event gets the next sequence number, is written into the turns and
 * messages, and only then goes out to the listener. At most one run is in progress, and it ends
 * when a finished or cancelled event is stored. Snapshots read the same turns, messages and
 * sequence number that the events write.
 */
import {
  assistantMessageIdOf,
  type ChatEventMessage,
  type ChatMessage,
  type ChatMessagePart,
  type ChatRequestMessage,
  type ChatRunEventBody,
  type ChatSessionDetail,
  type ChatSnapshotResult,
  type SnapshotTurn,
  userMessageIdOf,
} from "@korvane/protocol";
import { endedFlags, runningFlags } from "../../state/nextControlState.ts";
import { BEGINNING_OF_TIME } from "../normalizeSessionDetail.ts";
import { type DemoStep, demoRun } from "./demoRun.ts";

/**
 * The timer is replaced at each step, so it is the one handle that has to be cleared to halt the
 * whole chain.
 */
interface Run {
  requestId: string;
  turn: SnapshotTurn;
  timer?: ReturnType<typeof setTimeout>;
}

/** Plays one session's runs, and keeps what it has played: a snapshot without it would take it off the screen. */
export class MockSession {
  /**
   * Counts across all runs of the session and never goes back: if one run ends at 40, the first
   * event of the next is 41.
   */
  private lastSeq = 0;
  private run: Run | undefined;
  private readonly turns: SnapshotTurn[] = [];
  private readonly messages = new Map<string, ChatMessage>();

  constructor(
    private readonly sessionId: string,
    private readonly emit: (envelope: ChatEventMessage) => void,
  ) {}

  /**
   * The old run is stopped before the new turn is pushed, because flags() reads the last turn to
   * tell how the session ended. The user's message is only kept for snapshots, not emitted, and
   * empty input keeps none.
   */
  start({ requestId, clientMessageId, input }: ChatRequestMessage, turnNumber: number): void {
    this.stop();
    const turnId = `${this.sessionId}:turn:${turnNumber}`;
    const turn: SnapshotTurn = { turnId, logicalTurnId: turnId, status: "running", finalAssistantMessageId: null };
    this.turns.push(turn);
    if (input) this.keep(clientMessageId ?? userMessageIdOf(requestId), turnId, "user", textPart(turnId, input));
    this.run = { requestId, turn };
    this.play(this.run, demoRun(this.sessionId, turnNumber, input ?? ""));
  }

  isRunning(requestId: string): boolean {
    return this.run?.requestId === requestId;
  }

  /**
   * Does nothing when no run is in progress. Otherwise the pending step is dropped and the
   * cancellation goes through publish like any other event, which marks the turn interrupted and
   * clears the run.
   */
  stop(): void {
    const { run, sessionId } = this;
    if (!run) return;
    clearTimeout(run.timer);
    this.publish(run, {
      type: "RUN_CANCELLED",
      runId: sessionId,
      threadId: sessionId,
      presentationDisposition: "keep",
    });
  }

  detail(): ChatSessionDetail {
    const { sessionStatus: status, ...flags } = this.flags();
    return { ...BLANK_DETAIL, sessionId: this.sessionId, status, ...flags };
  }

  snapshot(): ChatSnapshotResult {
    // The clone matters because store() goes on changing turns and tool-call parts in place;
    // without it a snapshot already handed out would change with them. Both sequence numbers are
    // the last one published, so after event 12 the snapshot covers 12 and the next live event is
    // 13.
    return structuredClone({
      type: "chat-snapshot-result",
      sessionId: this.sessionId,
      streamEpoch: this.streamEpoch,
      atSeq: this.lastSeq,
      replayAfterSeq: this.lastSeq,
      asOf: new Date().toISOString(),
      detail: this.detail(),
      messages: [...this.messages.values()],
      turns: this.turns,
      presentationTombstones: [],
    });
  }

  private get streamEpoch(): string {
    return `mock-epoch:${this.sessionId}`;
  }

  /**
   * Before the first run there is no last turn, and the session counts as completed.
   */
  private flags() {
    if (this.run) return runningFlags;
    return endedFlags(this.turns.at(-1)?.status === "interrupted" ? "interrupted" : "completed");
  }

  private play(run: Run, [step, ...rest]: DemoStep[]): void {
    if (!step) return;
    const [delayMs, event] = step;
    run.timer = setTimeout(() => {
      // The next step is scheduled before this event is published. A listener that calls stop()
      // while it handles the event then clears the timer that is still to come, not the one that
      // has just fired.
      this.play(run, rest);
      this.publish(run, event());
    }, delayMs);
  }

  private publish({ requestId, turn }: Run, event: ChatRunEventBody): void {
    const { sessionId, streamEpoch } = this;
    const timestamp = new Date().toISOString();
    const seq = ++this.lastSeq;
    // Storing comes before emitting so that flags() below already sees a run that has ended: the
    // final event carries the ended flags, not the running ones.
    this.store(turn, event);
    this.emit({
      type: "chat-event",
      requestId,
      sessionId,
      turnId: turn.turnId,
      streamEpoch,
      eventId: `${sessionId}:${streamEpoch}:${seq}`,
      seq,
      timestamp,
      sessionUpdatedAt: timestamp,
      readonly: false,
      ...this.flags(),
      event: { ...event, sessionId },
    });
  }

  /**
   * Text goes into a message under the event's own id, tool parts into one under an id derived
   * from the turn. Event types without a branch, such as TOOL_CALL_END, leave the record as it is.
   */
  private store(turn: SnapshotTurn, event: ChatRunEventBody): void {
    const { turnId } = turn;
    const workId = assistantMessageIdOf(turnId);
    const call = this.messages.get(workId)?.parts.find((part) => part.type === "tool-call");
    if (event.type === "TEXT_MESSAGE_START" || event.type === "TEXT_MESSAGE_CONTENT") {
      // Content is the whole text so far, so it replaces the kept text and nothing is appended.
      const text = event.type === "TEXT_MESSAGE_CONTENT" ? event.content : "";
      turn.finalAssistantMessageId = event.messageId;
      this.keep(event.messageId, turnId, "assistant", textPart(event.messageId, text));
    } else if (event.type === "TOOL_CALL_START") {
      const { toolCallId, toolCallName: toolName, status } = event;
      const begun = { partId: toolCallId, toolCallId, toolName, status, arguments: "" };
      this.keep(workId, turnId, "assistant", { type: "tool-call", state: "input-streaming", ...begun });
    } else if (call && event.type === "TOOL_CALL_ARGS") {
      call.arguments = event.delta;
    } else if (call && event.type === "TOOL_CALL_RESULT") {
      const { toolCallId, messageId: partId, content: output } = event;
      const ended = { state: "output-available", toolCallId, toolName: call.toolName } as const;
      const result = { type: "tool-result", partId, ok: true, output, ...ended } as const;
      // The later spreads win: the call keeps its arguments but takes the ended state, and the
      // result is put beside it in the same message.
      this.keep(workId, turnId, "assistant", { ...call, ...ended, status: "succeeded" }, result);
    } else if (event.type === "RUN_FINISHED" || event.type === "RUN_CANCELLED") {
      turn.status = event.type === "RUN_FINISHED" ? "completed" : "interrupted";
      this.run = undefined;
    }
  }

  /**
   * Replaces all parts of a message but keeps its first creation time. Setting a key that a Map
   * already has also keeps its place, so a message that is still streaming doesn't move in the
   * list.
   */
  private keep(messageId: string, turnId: string, role: ChatMessage["role"], ...parts: ChatMessagePart[]): void {
    const createdAt = this.messages.get(messageId)?.createdAt ?? new Date().toISOString();
    this.messages.set(messageId, { messageId, turnId, role, parts, createdAt });
  }
}

function textPart(ownerId: string, text: string): ChatMessagePart {
  return { type: "text", partId: `${ownerId}:text`, text };
}

/**
 * The omitted fields depend on the session and its run, so detail() has to add them.
 */
const BLANK_DETAIL: Omit<ChatSessionDetail, "sessionId" | "status" | "canSend" | "canStop" | "submitKind"> = {
  title: "Mock session",
  titleSource: "auto",
  authorizationPreference: "request_approval",
  archived: false,
  readonly: false,
  readonlyReason: null,
  model: null,
  interruptReason: null,
  storeId: null,
  url: null,
  project: null,
  pageRefs: [],
  waiting: null,
  activeTurn: null,
  todoCard: null,
  contextStripSummary: {
    artifactCount: 3,
    inputFileCount: 3,
    generatingArtifactCount: 0,
    latestArtifactId: null,
    latestInputFileId: null,
  },
  createdAt: BEGINNING_OF_TIME,
  updatedAt: BEGINNING_OF_TIME,
};
