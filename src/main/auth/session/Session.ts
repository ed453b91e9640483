import type { AppContext, AuthSnapshot } from "@korvane/protocol";
import { isEqual } from "es-toolkit";
import type { InboxNotificationContext } from "#shared/auth/sessionRecords.ts";
import { raceWithTimeout } from "#shared/failures/raceWithTimeout.ts";
import { ListenerSet } from "#shared/ListenerSet.ts";
import { SerialQueue } from "#shared/SerialQueue.ts";
import type { AuthTokenResponse } from "../identityClient.ts";
import type { PersistedSession } from "../stores/sessionFileStore.ts";
import { AgentContextKeeper, type Commitment } from "./AgentContextKeeper.ts";
import type { SessionEvent, SessionOperations } from "./SessionOperations.ts";

/**
 * One sign-in. A refresh changes this very object, whatever the session has done meanwhile, and a rollback puts
 * the object back rather than a copy of its tokens: that is why no rotated token is ever lost.
 */
export interface Login {
  tokens: PersistedSession;
  /** `answered`: the new tokens are in, and are being stored and handed on. */
  refresh?: { outcome: Promise<AuthSnapshot>; answered: boolean };
  /** The pages have yet to get these tokens. */
  unpublished?: boolean;
}

export interface SessionState {
  login: Login | null;
  context: AppContext | null;
  /** Nobody is signed in, and not by their own choice. */
  expired: boolean;
}

const AGENT_PATIENCE_MS = 5000;

const SIGNED_OUT: SessionState = { login: null, context: null, expired: false };

/** Who is signed in, and the steps with which every change keeps stores, agent and pages in line with that. */
export class Session {
  state = SIGNED_OUT;
  readonly agent: AgentContextKeeper;
  /** The application is quitting. */
  isClosed = false;
  readonly notificationListeners = new ListenerSet<[InboxNotificationContext | null]>();
  private announced: InboxNotificationContext | null = null;
  private revision = 0;
  private transitions = 0;
  private readonly settledWaiters: (() => void)[] = [];
  private readonly storeWrites = new SerialQueue();

  constructor(readonly operations: SessionOperations) {
    this.agent = new AgentContextKeeper(this, operations);
    this.agent.onOutcome(() => this.notify());
  }

  get accessToken(): string | null {
    return this.state.login?.tokens.accessToken ?? null;
  }

  get commitment(): Commitment {
    return { context: this.state.context, accessToken: this.accessToken, expired: this.state.expired };
  }

  get snapshot(): AuthSnapshot {
    const { accessToken, state } = this;
    if (state.expired) return { status: "expired", accessToken };
    if (state.login?.refresh?.answered === false) return { status: "refreshing", accessToken };
    return { status: accessToken ? "authenticated" : "anonymous", accessToken };
  }

  get notificationContext(): InboxNotificationContext | null {
    const { context } = this.state;
    const isSettled = this.transitions === 0 && this.agent.holdsCommittedContext;
    return isSettled && context && this.accessToken ? { ...context, revision: this.revision } : null;
  }

  /** However the change ends, agent and pages then follow whatever is committed. */
  async transition<Result>(change: () => Promise<Result>): Promise<Result> {
    try {
      return await this.whileChanging(change);
    } finally {
      await this.publish();
    }
  }

  /** While account or company may change, no browser starts and nothing counts as the context to act on. */
  async whileChanging<Result>(change: () => Promise<Result>): Promise<Result> {
    const allowLaunches = this.operations.blockBrowserLaunches();
    this.revision++;
    this.transitions++;
    this.notify();
    try {
      return await change();
    } finally {
      if (--this.transitions === 0) {
        this.notify();
        for (const wake of this.settledWaiters.splice(0)) wake();
      }
      allowLaunches();
    }
  }

  async whenSettled(): Promise<void> {
    while (this.transitions > 0) await new Promise<void>((wake) => this.settledWaiters.push(wake));
  }

  watch(): () => boolean {
    const { revision, state } = this;
    return () => this.transitions === 0 && this.revision === revision && this.state === state;
  }

  tokensFrom({ accessToken, refreshToken, expiresInSeconds }: AuthTokenResponse): PersistedSession {
    const now = this.operations.now();
    return { accessToken, accessTokenExpiresAt: now + expiresInSeconds * 1000, refreshToken, updatedAt: now };
  }

  /** A refresh can end in the middle of any change, so whoever writes the session file takes turns. */
  writeInTurn(write: () => Promise<void>): Promise<void> {
    return this.storeWrites.run("session", write);
  }

  /** Makes the session file say what memory says when its turn comes. */
  storeTokens(): Promise<void> {
    return this.writeInTurn(() => {
      const { login } = this.state;
      return login ? this.operations.writePersistedSession(login.tokens) : this.operations.clearPersistedSession();
    });
  }

  storeContext(): Promise<void> {
    const { context } = this.state;
    return context ? this.operations.writePersistedContext(context) : this.operations.clearPersistedContext();
  }

  /** Signs out in memory at once. Both stores are tried before the failure of either is raised. */
  async clear({ expired }: { expired: boolean }): Promise<void> {
    this.state = { ...SIGNED_OUT, expired };
    for (const outcome of await Promise.allSettled([this.storeTokens(), this.storeContext()])) {
      if (outcome.status === "rejected") throw outcome.reason;
    }
  }

  /** A page that misses an event asks for the state when it loads. */
  async tellPages(...event: SessionEvent): Promise<void> {
    await succeeds(() => this.operations.broadcastRenderer(...event));
  }

  /**
   * Hands on what is committed. During a transition nobody may be told of the context that is being left; its end comes
   * back here. A frozen agent would hold up the user, and with them the quit, so after a few seconds it isn't waited for.
   */
  async publish(): Promise<void> {
    if (this.transitions > 0) return;
    const { login } = this.state;
    if (login?.unpublished) {
      login.unpublished = false;
      await this.tellPages("auth:changed", this.snapshot);
    }
    await raceWithTimeout(() => this.agent.bringToCommittedContext(), AGENT_PATIENCE_MS);
  }

  private notify(): void {
    const context = this.notificationContext;
    if (isEqual(context, this.announced)) return;
    this.announced = context;
    this.notificationListeners.emit(context);
  }
}

/** For a step whose failure must not stop the next. The operation itself logs or reports it. */
export async function succeeds(step: () => unknown): Promise<boolean> {
  try {
    await step();
    return true;
  } catch {
    return false;
  }
}
