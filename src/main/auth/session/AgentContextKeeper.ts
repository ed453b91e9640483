import {
  type AppContext,
  checked,
  isSameContext,
  type SwitchContextInput,
  SwitchContextResult,
  type UnloadContextInput,
  UnloadContextResult,
} from "@korvane/protocol";
import { isEqual } from "es-toolkit";
import { activates } from "#shared/agent/activates.ts";
import { AgentNotRunningError, AgentRefusedError } from "#shared/agent/agentErrors.ts";
import { backoffMs } from "#shared/backoffMs.ts";
import { ListenerSet } from "#shared/ListenerSet.ts";
import type { SessionOperations } from "./SessionOperations.ts";

/** What the agent is to hold. */
export interface Commitment {
  context: AppContext | null;
  accessToken: string | null;
  /** A session that has expired leaves its context loaded, so that its runs can end. */
  expired: boolean;
}

export interface KeptSession {
  readonly commitment: Commitment;
  /** Gives the test whether the session is still as it is now, with no transition begun or under way. */
  watch(): () => boolean;
  whenSettled(): Promise<void>;
}

type Stage = "context" | "token";

/** "overtaken": the session or the agent's process has changed, and that brings an attempt of its own. */
export type KeeperOutcome = { status: "done" | "overtaken" } | { status: "failed"; stage: Stage; error: unknown };

export type AgentContextEvents = Pick<
  AgentContextKeeper,
  "onAgentStarted" | "onAgentMoved" | "onOutcome" | "bringToCommittedContext"
>;

type AgentOperations = Pick<SessionOperations, "switchAgentContext" | "unloadAgentContext" | "pushUtilityToken">;

const RETRY_BACKOFF = { baseMs: 1000, capMs: 16_000 };
const NOBODY: Commitment = { context: null, accessToken: null, expired: false };

/**
 * The one owner of the agent's context. A change of the session moves the agent through it, step by step. At every
 * other time it has one aim, the committed context, and goes for it at each event of either side until it is there.
 */
export class AgentContextKeeper {
  /** Where the agent last took a token, unless we have sent it elsewhere since. Its restart doesn't end this. */
  private boundTo: AppContext | null = null;
  /** Null while it isn't known what the agent holds. */
  private reached: Commitment | null = NOBODY;
  private attempt: { isCurrent(): boolean; outcome: Promise<KeeperOutcome> } | undefined;
  private processNumber = 0;
  private failuresInARow = 0;
  private retryTimer: NodeJS.Timeout | undefined;
  private readonly outcomeListeners = new ListenerSet<[KeeperOutcome]>();

  constructor(
    private readonly session: KeptSession,
    private readonly operations: AgentOperations,
  ) {}

  get holdsCommittedContext(): boolean {
    return isSameContext(this.boundTo, this.session.commitment.context);
  }

  /** Hears whenever the agent has arrived, and of each attempt that failed. */
  onOutcome(listener: (outcome: KeeperOutcome) => void): () => void {
    return this.outcomeListeners.add(listener);
  }

  /** Asks the agent nothing when it is there already, and joins an attempt that is under way. Never rejects. */
  async bringToCommittedContext(): Promise<KeeperOutcome> {
    const { session, processNumber } = this;
    const { commitment } = session;
    const isUnchanged = session.watch();
    if (!isUnchanged()) return { status: "overtaken" };
    if (this.attempt?.isCurrent()) return this.attempt.outcome;
    if (isEqual(this.reached, commitment)) return { status: "done" };

    clearTimeout(this.retryTimer);
    const isCurrent = () =>
      isUnchanged() && this.processNumber === processNumber && isEqual(session.commitment, commitment);
    this.attempt = { isCurrent, outcome: this.tryOnce(commitment, isCurrent) };
    return this.attempt.outcome;
  }

  /** A new process holds nothing. Settles with the first attempt for the context that is committed once all is calm. */
  async onAgentStarted(): Promise<KeeperOutcome> {
    const { session } = this;
    const processNumber = ++this.processNumber;
    this.reached = NOBODY;
    await session.whenSettled();
    const { context } = session.commitment;
    while (this.processNumber === processNumber && isEqual(session.commitment.context, context)) {
      const outcome = await this.bringToCommittedContext();
      if (outcome.status !== "overtaken") return outcome;
      await session.whenSettled();
    }
    return { status: "overtaken" };
  }

  /** The agent has loaded or left a context, maybe long after we gave up waiting for it. Either way its token is gone. */
  onAgentMoved(): void {
    this.reached = null;
    void this.bringToCommittedContext();
  }

  async switchTo(input: SwitchContextInput): Promise<SwitchContextResult> {
    this.reached = null;
    if (!isSameContext(this.boundTo, input)) this.boundTo = null;
    return checked(SwitchContextResult, await this.operations.switchAgentContext(input));
  }

  async unload(input: UnloadContextInput): Promise<UnloadContextResult> {
    this.reached = null;
    this.boundTo = null;
    return checked(UnloadContextResult, await this.operations.unloadAgentContext(input));
  }

  /** The last step of a change that has moved the agent itself. */
  async bindToken(): Promise<void> {
    const { commitment } = this.session;
    await this.sendToken(commitment);
    this.arrive(commitment);
  }

  private async tryOnce(commitment: Commitment, isCurrent: () => boolean): Promise<KeeperOutcome> {
    const { context } = commitment;
    let stage: Stage = "context";
    let outcome: KeeperOutcome = { status: "done" };
    this.reached = null;
    try {
      await (context ? this.load(context) : this.empty(commitment));
      stage = "token";
      if (context && isCurrent()) await this.sendToken(commitment);
    } catch (error) {
      outcome = { status: "failed", stage, error };
    }
    if (!isCurrent()) return { status: "overtaken" };

    this.attempt = undefined;
    if (outcome.status === "failed") this.fail(outcome);
    else this.arrive(commitment);
    return outcome;
  }

  /** By force: whatever runs in another context has no right to, and nobody could be asked about it. */
  private async load(context: AppContext): Promise<void> {
    const result = await this.switchTo({ ...context, reason: "desktop.committed_context", force: true });
    if (!activates(result, context)) throw new AgentRefusedError(result);
  }

  /** Both leave at once, so that neither can arrive after the next sign-in. */
  private async empty(commitment: Commitment): Promise<void> {
    const [, unloading] = await Promise.all([
      this.sendToken(commitment),
      commitment.expired ? undefined : this.unload({ reason: "auth.logout" }),
    ]);
    if (unloading?.status === "failed") throw new AgentRefusedError(unloading);
  }

  /** The agent takes the token only if it is in that context, and serves the context only once it has the token. */
  private sendToken({ accessToken, context }: Commitment): Promise<void> {
    return this.operations.pushUtilityToken(
      accessToken && context ? { accessToken, expectedContext: context } : { accessToken },
    );
  }

  private arrive(commitment: Commitment): void {
    clearTimeout(this.retryTimer);
    this.failuresInARow = 0;
    this.reached = commitment;
    this.boundTo = commitment.context;
    this.outcomeListeners.emit({ status: "done" });
  }

  private fail(outcome: KeeperOutcome & { status: "failed" }): void {
    // The start of the next process is an event of its own.
    if (outcome.error instanceof AgentNotRunningError) return;
    const delayMs = backoffMs(this.failuresInARow++, RETRY_BACKOFF);
    this.retryTimer = setTimeout(() => void this.bringToCommittedContext(), delayMs).unref();
    this.outcomeListeners.emit(outcome);
  }
}
