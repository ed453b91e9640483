import { rm } from "node:fs/promises";
import { type ChatCancel, type ChatMessage, type ChatRequestMessage, isActiveSessionStatus } from "@korvane/protocol";
import type { WindowPort } from "../../ground/context/WindowPort.ts";
import type { Session } from "../../ground/store/Session.ts";
import type { Turn } from "../../ground/store/Turn.ts";
import { ChatRefusal } from "../chat/ChatRefusal.ts";
import { type Admission, admitRequest } from "../requests/admitRequest.ts";
import { decidePlan, type PlanDecision, type Reply } from "../requests/decidePlan.ts";
import { markRunning, openSession, openTurn } from "../requests/openTurn.ts";
import { plainUserMessage } from "../requests/userMessages.ts";
import type { ChildTask } from "../tools/Tool.ts";
import { announce } from "./announce.ts";
import { driveRun } from "./driveRun.ts";
import { endTurn, PROVIDER } from "./endTurn.ts";
import { followUpTurn } from "./followUpTurn.ts";
import { reviewDuring } from "./planReviews.ts";
import type { RunChild } from "./Run.ts";
import { Run } from "./Run.ts";
import { findingsOf } from "./resultOfTurn.ts";
import { armStreamFault, playRefusal } from "./streamFaults.ts";
import type { TurnServices } from "./TurnServices.ts";
import { resolveWaiting } from "./waitings.ts";

const MOST_SESSIONS_KEPT = 3;

/** Starts and stops the runs of a context's sessions; a session has at most one. */
export class Conversations {
  readonly #runs = new Map<string, Run>();
  readonly #endListeners: ((turn: Turn) => void)[] = [];
  readonly #archiveListeners: (() => void)[] = [];
  /** Ended runs whose session is still to be named, or to get its suggestions. */
  readonly #toFollowUp = new Set<Run>();
  #followUps = new AbortController();
  /** What has been read of the sessions that ran last, the newest at the end. */
  readonly #earlierMessages = new Map<string, Map<string, ChatMessage[]>>();

  constructor(private readonly services: TurnServices) {}

  /** A child session counts as its parent's work. */
  get runningSessionCount(): number {
    return [...this.#runs.values()].filter((run) => !run.session.parent).length;
  }

  accept(request: ChatRequestMessage, port: WindowPort): void {
    const { store, streams, inbox, surroundings } = this.services;
    if (store.knowsRequest(request.requestId, request.sessionId)) return;
    if ((request.contextLifecycleGeneration ?? port.generation) < port.generation) {
      throw new ChatRefusal("STALE_CONTEXT", "The request was made for an earlier sign-in");
    }
    const faultyInput = surroundings.faults.areAllowed ? (request.input ?? "") : "";
    playRefusal(faultyInput);
    const admission = store.atomically(() => admitRequest(this.services, request));
    const { turn, answers, replacedTurns = [], isResumed } = admission;
    for (const child of store.sessions.childrenOf(turn.sessionId)) {
      if (replacedTurns.some(({ id }) => id === child.parent?.turnId)) this.delete(child.id);
    }

    // Some model servers do one thing at a time, and the person comes first.
    this.#followUps.abort();
    streams.noteRun(turn.sessionId, port);
    if (answers && answers.askingTurn.id !== turn.id) this.#tellOfHandOver(answers);
    // No event tells of a turn's new id, so the pages have to read the session again.
    if (isResumed) streams.of(turn.sessionId).beginEpoch(surroundings.newId());
    const run = this.#begin(turn);
    if (answers) {
      run.roundsDone = store.checkpointOf(answers.askingTurn)?.roundsDone ?? 0;
      run.answered = { waiting: answers.waiting, request };
      resolveWaiting(run, run.answered, answers.askingTurn.id);
      inbox.closeWaitings(turn.sessionId);
    } else supersedeOpenReview(run);
    armStreamFault(run, faultyInput);
    void this.#drive(run);
  }

  /** For a turn that no window asked for. `open` stores it, in one transaction with whatever else it writes. */
  startUnasked(open: () => Turn): Turn {
    const turn = this.services.store.atomically(open);
    this.services.streams.noteRun(turn.sessionId, undefined);
    const run = this.#begin(turn);
    run.isAttended = false;
    supersedeOpenReview(run);
    void this.#drive(run);
    return turn;
  }

  /**
   * Hears of each turn that has completed, failed or been interrupted, for as long as the context lives.
   * The session may be about to be deleted, the store about to be closed: a listener starts nothing at once.
   */
  onDidEndTurn(listener: (turn: Turn) => void): void {
    this.#endListeners.push(listener);
  }

  /** Ends what waits for an answer there: nobody could give it any more. */
  archive(sessionId: string, updatedAt: string): void {
    if (this.services.store.turns.latestOf(sessionId)?.status === "waiting") this.stop(sessionId, "session_archived");
    this.services.store.sessions.update(sessionId, { archived: true, updatedAt });
    for (const listener of this.#archiveListeners) listener();
  }

  /** An archived session takes no messages: what has waited for it to be free must go elsewhere. */
  onDidArchive(listener: () => void): void {
    this.#archiveListeners.push(listener);
  }

  decidePlan(decision: PlanDecision, port: WindowPort, reply: Reply): void {
    const turn = decidePlan(this.services, decision, port, reply);
    if (turn) void this.#drive(this.#begin(turn));
  }

  /** A late cancel of an earlier request must not stop the run that came after it. */
  cancel({ requestId, sessionId }: ChatCancel): boolean {
    const { store } = this.services;
    const id = sessionId ?? store.sessionOfRequest(requestId);
    const turn = id === undefined ? undefined : store.turns.latestOf(id);
    if (!turn || (turn.requestId !== requestId && store.knowsRequest(requestId, id))) return false;
    return this.stop(turn.sessionId, "user_cancelled");
  }

  /** Ends the session's turn, running or waiting, as interrupted. False when there was nothing to stop. */
  stop(sessionId: string, reason: string, services = this.services): boolean {
    const { store } = services;
    const session = store.sessions.require(sessionId);
    const turn = store.turns.latestOf(sessionId);
    if (turn?.status !== "running" && turn?.status !== "waiting") {
      if (isActiveSessionStatus(session.status)) store.sessions.update(sessionId, { status: "interrupted" });
      return false;
    }
    this.#runs.get(sessionId)?.end();
    // What the ended run still has under way can't write any more; this one takes over from the store.
    const closing = new Run(services, turn);
    for (const child of store.sessions.childrenOf(sessionId)) {
      if (this.stop(child.id, reason, services)) tellOfChild(closing, child, "interrupted");
    }
    this.#tellOfEnd(endTurn(closing, { status: "interrupted", reason }));
    return true;
  }

  delete(sessionId: string): void {
    const { store, streams, inbox, log } = this.services;
    this.stop(sessionId, "session_deleted");
    for (const child of store.sessions.childrenOf(sessionId)) this.delete(child.id);
    inbox.closeAllOf(sessionId);
    this.#earlierMessages.delete(sessionId);
    store.removeSession(sessionId);
    streams.forgetSession(sessionId);
    rm(store.folder.ofSession(sessionId), { recursive: true, force: true, maxRetries: 3 }).catch((error) =>
      log.failure("a deleted session's folder was left behind", error),
    );
  }

  /** Ends what a crash left running, at the last moment that is known of it. Waitings stay open. */
  settleAfterCrash(): void {
    const { store, surroundings } = this.services;
    for (const { sessionId, id, runStartedAt } of store.turns.running()) {
      const times = store.messages.ofTurns([{ id }]).flatMap(({ parts }) => parts.flatMap(timesOf));
      const lastKnown = [runStartedAt, ...times].sort().at(-1) ?? runStartedAt;
      const then = { ...this.services, surroundings: { ...surroundings, timestamp: () => lastKnown } };
      if (store.sessions.find(sessionId)) this.stop(sessionId, "agent_restarted", then);
    }
    for (const { id } of store.sessions.inProgress()) this.stop(id, "agent_restarted");
  }

  stopAll(reason: string): void {
    for (const sessionId of [...this.#runs.keys()]) this.stop(sessionId, reason);
  }

  /** Lets go of every run without another write. */
  abandon(): void {
    for (const run of [...this.#runs.values()]) run.end();
  }

  #begin(turn: Turn): Run {
    const { sessionId, requestId, modelRef } = turn;
    const run = new Run(this.services, turn, this.#earlierMessagesOf(sessionId));
    this.#runs.set(sessionId, run);
    run.signal.addEventListener("abort", () => this.#runs.delete(sessionId));
    const { agentId, title, titleSource } = run.session;
    const naming = { sessionTitle: title, sessionTitleSource: titleSource };
    run.emit({ type: "RUN_STARTED", ...run.ids, agentId, provider: PROVIDER, model: modelRef, ...naming });
    this.services.log.info("run started", { sessionId, turnId: turn.id, requestId, kind: turn.requestKind });
    return run;
  }

  /** Reading a long session anew for each message would keep all others waiting. */
  #earlierMessagesOf(sessionId: string): Map<string, ChatMessage[]> {
    const messages = this.#earlierMessages.get(sessionId) ?? new Map();
    this.#earlierMessages.delete(sessionId);
    this.#earlierMessages.set(sessionId, messages);
    const [oldest] = this.#earlierMessages.keys();
    if (oldest && this.#earlierMessages.size > MOST_SESSIONS_KEPT) this.#earlierMessages.delete(oldest);
    return messages;
  }

  /** Rejects only when even the turn's failure can't be stored; the process then starts over. */
  async #drive(run: Run): Promise<void> {
    const ended = await driveRun(run, this.#runChild);
    if (ended && !this.services.life.aborted) this.#tellOfEnd(ended);
    this.#toFollowUp.add(run);
    if (this.#followUps.signal.aborted) this.#followUps = new AbortController();
    void this.#followUp(this.#followUps.signal);
  }

  /** One after the other, the newest first: some model servers do one thing at a time here, too. */
  async #followUp(overtaken: AbortSignal): Promise<void> {
    for (let run = this.#nextToFollowUp(); run && !overtaken.aborted; run = this.#nextToFollowUp()) {
      this.#toFollowUp.delete(run);
      try {
        await followUpTurn(run, this.services.life, overtaken);
      } catch (error) {
        this.services.log.failure("no title or follow-ups", error);
      }
      if (overtaken.aborted) this.#toFollowUp.add(run);
    }
  }

  #nextToFollowUp(): Run | undefined {
    return [...this.#toFollowUp].at(-1);
  }

  #tellOfEnd(turn: Turn): void {
    for (const listener of this.#endListeners) listener(turn);
  }

  readonly #runChild: RunChild = async (parentRun, task) => {
    const { store } = parentRun;
    const children = store.sessions.childrenOf(parentRun.session.id);
    const known = children.find(({ parent }) => parent?.toolCallId === task.toolCallId);
    const { child, run } = known ? this.#resumeChild(parentRun, known) : this.#openChild(parentRun, task);
    if (run) {
      run.parent = parentRun;
      parentRun.children.push(run);
      run.isAttended = parentRun.isAttended;
      parentRun.signal.addEventListener("abort", run.end.bind(run), { signal: run.signal });
      tellOfChild(parentRun, child, "in_progress");
      await this.#drive(run);
    }

    // The user may have stopped it while it waited.
    const ended = parentRun.store.turns.latestOf(child.id);
    const outcome = { sessionId: child.id, folder: store.folder.ofWork(child) };
    if (ended?.status === "waiting") return { ...outcome, status: "waiting", answer: "" };
    const status = ended?.status === "completed" || ended?.status === "failed" ? ended.status : "interrupted";
    tellOfChild(parentRun, child, status);
    const said = ended && findingsOf(parentRun.store, ended);
    const failure = ended?.error?.message;
    return { ...outcome, status, answer: said || (failure ?? ""), failure };
  };

  #openChild(parentRun: Run, { toolCallId, description, prompt }: ChildTask): { child: Session; run: Run } {
    const { store, turn: parentTurn, session: parent } = parentRun;
    const requestId = `sub-agent:${toolCallId}`;
    // Its "yesterday" is that of the run which it helps.
    const due = store.messages.find(parentTurn.userMessageId ?? "")?.metadata?.due;
    const message = { ...plainUserMessage(requestId, prompt), ...(due !== undefined && { metadata: { due } }) };
    const { child, turn } = store.atomically(() => {
      const { authorizationPreference, project, projectPath, storeId } = parent;
      const child = openSession(this.services, message, {
        title: description,
        channel: "sub_agent",
        parent: { sessionId: parent.id, turnId: parentTurn.id, toolCallId },
        authorizationPreference,
        project,
        projectPath,
        storeId,
      });
      const { modelRef, mode } = parentTurn;
      return { child, turn: openTurn(this.services, child.id, { requestId, modelRef, mode }, message) };
    });
    tellOfChild(parentRun, child, "pending");
    this.services.streams.noteRun(child.id, undefined);
    return { child, run: this.#begin(turn) };
  }

  /** With what the user has answered in the main session. Without a run while its own question is still open. */
  #resumeChild({ store, answered }: Run, child: Session): { child: Session; run?: Run } {
    const asking = store.turns.latestOf(child.id);
    const ids = asking?.waiting?.cards.map(({ id }) => id) ?? [];
    if (!asking?.waiting || !answered?.waiting.cards.some(({ id }) => ids.includes(id))) return { child };
    const at = this.services.surroundings.timestamp();
    const turn = store.turns.save({ ...asking, status: "running", waiting: null, runStartedAt: at }, at);
    markRunning(this.services, turn);
    const run = this.#begin(turn);
    run.roundsDone = store.checkpointOf(asking)?.roundsDone ?? 0;
    const { cards } = answered.waiting;
    resolveWaiting(run, { waiting: { ...asking.waiting, cards }, request: answered.request }, asking.id);
    return { child, run };
  }

  /** The pages drop a turn's end once another turn has begun, so it goes first. */
  #tellOfHandOver({ askingTurn }: NonNullable<Admission["answers"]>): void {
    const { id: turnId, sessionId, endedAt, startedAt } = askingTurn;
    const end = { status: "completed", endedAt: endedAt ?? startedAt, finalAssistantMessageId: null } as const;
    const session = this.services.store.sessions.require(sessionId);
    announce(this.services, session, { type: "TURN_FINALIZED", turnId, ...end, artifacts: [] }, askingTurn);
  }
}

function supersedeOpenReview(run: Run): void {
  const review = run.session.planReview;
  // A scheduled run has nothing to do with it: meanwhile, the user may edit the plan.
  if (review?.state !== "awaiting_decision" || run.turn.taskId !== null) return;
  const planReview = reviewDuring(run, review);
  run.store.sessions.update(run.turn.sessionId, { planReview });
  run.emitCustom({ name: "plan-review-updated", value: { planReview } });
}

function tellOfChild(run: Run, { id, title, parent }: Session, status: Exclude<Session["status"], "waiting">): void {
  const value = { subSessionId: id, toolCallId: parent?.toolCallId, title, description: title, status };
  run.emitCustom({ name: "SUB_AGENT_STATUS", value });
}

function timesOf(part: object): string[] {
  const { startedAt, endedAt }: { startedAt?: string; endedAt?: string | null } = part;
  return [startedAt ?? "", endedAt ?? ""];
}
