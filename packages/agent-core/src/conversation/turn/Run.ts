import type {
  AgentPhase,
  ChatMessage,
  ChatRequestMessage,
  ChatRunEventBody,
  KnownCustomEvent,
  WaitingRequest,
} from "@korvane/protocol";
import { groupBy, once } from "es-toolkit";
import type { ModelInput, ModelSkills } from "../../ground/model/TurnModel.ts";
import { type Wording, wordingFor } from "../../ground/model/wording.ts";
import type { Compaction, CompanyStore } from "../../ground/store/CompanyStore.ts";
import type { Session } from "../../ground/store/Session.ts";
import type { Turn } from "../../ground/store/Turn.ts";
import type { SessionStream } from "../chat/SessionStream.ts";
import type { ChildOutcome, ChildTask, ToolRun } from "../tools/Tool.ts";
import { withheld } from "../tools/ToolOutput.ts";
import { Transcript } from "./Transcript.ts";
import type { TurnServices } from "./TurnServices.ts";

export type RunChild = (parent: Run, task: ChildTask) => Promise<ChildOutcome>;

/** Answers of the model. */
const MOST_ROUNDS = 50;

/**
 * One request's work on a turn. Once it is over, whatever is still under way in its name can neither store nor send:
 * both throw the signal's reason.
 */
export class Run implements ToolRun {
  readonly transcript: Transcript;
  readonly stream: SessionStream;
  say: Wording;
  roundsDone = 0;
  parent: Run | undefined;
  /** Of its sub-agents. */
  readonly children: Run[] = [];
  /** What this run was begun to answer. */
  answered: { waiting: WaitingRequest; request: ChatRequestMessage } | undefined;
  /** A window has asked for it, so somebody waits for what comes. */
  isAttended = true;
  /** Read as the run begins and then kept, since it takes a file for every skill. */
  modelSkills: ModelSkills = { skills: [], missingSkills: [], outdatedSkills: [], skillCatalog: [] };
  /** Made after a refusal that may have had other reasons. It stays if the shorter question is taken. */
  compactionOnTrial: Compaction | undefined;
  /**
   * The calls whose results the model's service may have refused, and the turns whose ends. They stay left out if it takes
   * the request without.
   */
  leftOutOnTrial: string[] = [];
  /** Those that the request touches. What is saved during the run stands among its messages. */
  memories: ModelInput["memories"] | undefined;
  /** Set by a played fault. */
  afterText: (() => void) | undefined;
  /** By the session's calls. Only this run adds to them. */
  readonly echoes = once((): ModelInput["echoes"] => {
    const known = this.services.store.callEchoes.ofSession(this.turn.sessionId);
    return Object.fromEntries(known.map(({ toolCallId, echo }) => [toolCallId, echo]));
  });
  readonly #life = new AbortController();
  readonly signal = this.#life.signal;
  readonly #ownTurnIds: Set<string>;
  #phase: AgentPhase | undefined;
  #sessionAtLastStep: Session;

  constructor(
    readonly services: TurnServices,
    readonly turn: Turn,
    /** Those of earlier turns that have been read, also of sub-agents. They don't change any more. */
    private readonly earlier = new Map<string, ChatMessage[]>(),
  ) {
    const { store, streams, surroundings } = services;
    this.stream = streams.of(turn.sessionId);
    this.say = wordingFor(store.preferences.read().uiLocale);
    this.#sessionAtLastStep = this.session;
    const ownTurns = store.turns.logicalTurnOf(turn);
    for (const { id } of ownTurns) earlier.delete(id);
    this.#ownTurnIds = new Set(ownTurns.map(({ id }) => id));
    this.transcript = new Transcript(turn, store.messages.ofTurns(ownTurns), {
      save: (message, fromPart) => this.store.messages.saveSoon(turn.sessionId, message, fromPart),
      keepParts: ({ messageId }, count) => this.store.messages.keepParts(messageId, count),
      emit: (event) => this.emit(event),
      timestamp: surroundings.timestamp,
    });
  }

  get roundsLeft(): number {
    return MOST_ROUNDS - this.roundsDone;
  }

  get store(): CompanyStore {
    this.signal.throwIfAborted();
    return this.services.store;
  }

  /** Read afresh: the user may change it during the run. */
  get session(): Session {
    return this.store.sessions.require(this.turn.sessionId);
  }

  /** Of this turn and earlier ones, as they stand now. */
  messagesOf(turns: Turn[]): ChatMessage[] {
    const known = turns.filter(({ position }) => position <= this.turn.position);
    const unread = known.filter(({ id }) => !this.#ownTurnIds.has(id) && !this.earlier.has(id));
    if (unread.length > 0) {
      const read = groupBy(this.services.store.messages.ofTurns(unread), ({ turnId }) => turnId);
      for (const { id } of unread) this.earlier.set(id, read[id] ?? []);
    }
    const own = this.transcript.messages.map((message) => ({
      ...message,
      parts: message.parts.map((part) =>
        part.type === "tool-result" && this.leftOutOnTrial.includes(part.toolCallId)
          ? { ...part, output: withheld(part.output) }
          : { ...part },
      ),
    }));
    return known.flatMap((turn) =>
      withApprovedPlan(turn, this.earlier.get(turn.id) ?? own.filter(({ turnId }) => turnId === turn.id)),
    );
  }

  /** Of sub-agents. What one has ended doesn't change any more. */
  messagesOfOthers(turns: Turn[]): ChatMessage[] {
    return turns.flatMap((turn) => {
      const messages = this.earlier.get(turn.id) ?? this.services.store.messages.ofTurns([turn]);
      if (turn.status !== "running" && turn.status !== "waiting") this.earlier.set(turn.id, messages);
      return messages;
    });
  }

  get ids() {
    return { runId: this.turn.requestId, threadId: this.turn.sessionId };
  }

  /** Stores first, then sends. Only pieces of text are sent ahead of the file. */
  emit(event: ChatRunEventBody): void {
    const { messages } = this.store;
    if (event.type !== "TEXT_MESSAGE_CONTENT" && event.type !== "REASONING_MESSAGE_CONTENT") {
      messages.flush();
      this.#sessionAtLastStep = this.session;
    }
    this.stream.publish(this.#sessionAtLastStep, this.turn, event);
    if (event.type === "TEXT_MESSAGE_CONTENT") this.afterText?.();
  }

  emitCustom(event: KnownCustomEvent): void {
    this.emit({ type: "CUSTOM", ...event });
  }

  enterPhase(phase: AgentPhase): void {
    if (phase === this.#phase) return;
    this.#phase = phase;
    this.emitState();
  }

  emitState(): void {
    const { todoCard } = this.session;
    const snapshot = { status: "running" as const, phase: this.#phase, ...(todoCard && { todoCard }) };
    this.emit({ type: "STATE_SNAPSHOT", runId: this.turn.requestId, snapshot });
  }

  keepCompaction(): void {
    if (this.compactionOnTrial) this.store.saveCompaction(this.turn.sessionId, this.compactionOnTrial);
    this.compactionOnTrial = undefined;
  }

  keepLeftOut(): void {
    for (const id of this.leftOutOnTrial.splice(0)) {
      this.transcript.leaveOut(id);
      const turn = this.store.turns.find(id);
      if (turn) this.store.turns.save({ ...turn, endRefusedBy: this.turn.modelRef }, turn.startedAt);
    }
  }

  end(): void {
    this.#life.abort();
  }
}

/** As the user has left it. Later requests go on with it, too, and the session holds only what the agent proposed. */
function withApprovedPlan({ mode, plan }: Turn, messages: ChatMessage[]): ChatMessage[] {
  if (mode === "plan" || !plan) return messages;
  return messages.map((message) => ({ ...message, metadata: { ...message.metadata, approved_plan: plan } }));
}
