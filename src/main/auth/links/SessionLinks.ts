/*
 * Decides what happens to a link that carries a session or names a company. `handleDeepLink` sorts
 * out links meant for the page and invalid ones, then follows the rest one at a time; a link that
 * would change the account, or leave running work, becomes the single pending question.
 * `resolvePendingDeepLinkRequest` takes the answer and carries out the change. Sessions are
 * exchanged, accepted and logged out through the coordinator, whose snapshot decides whether
 * somebody counts as signed in.
 */
import { randomUUID } from "node:crypto";
import {
  type AppContext,
  checked,
  classifyDeepLink,
  type SessionDeepLink,
  type SwitchContextResult,
} from "@korvane/protocol";
import {
  type DeepLinkSwitchDecision,
  type DeepLinkSwitchResolution,
  PendingDeepLinkRequest,
} from "#shared/auth/deepLinkRequests.ts";
import { DEEP_LINK_SCHEME } from "#shared/release.ts";
import { SerialQueue } from "#shared/SerialQueue.ts";
import type { LoginDiagnostics } from "../diagnostics/LoginDiagnostics.ts";
import type { Protection } from "../session/SessionOperations.ts";
import type { SessionCoordinator } from "../session/sessionCoordinator.ts";
import type { PreparedDesktopSession } from "../session/signIn.ts";

/**
 * With `handled: false` nothing has been done with the link, and the caller has to pass
 * `forwardUrl` on to the page.
 */
export type DeepLinkOutcome =
  { handled: true; pendingRequest?: PendingDeepLinkRequest } | { handled: false; forwardUrl: string };

export interface SessionLinksOptions {
  coordinator: SessionCoordinator;
  diagnostics: Pick<LoginDiagnostics, "reportInvalidAuthCallback">;
  withDraftSaveProtection: Protection;
  /** Asks the user about a sign-in that did not begin here. */
  confirmSignIn(): Promise<boolean>;
}

type SessionLink = Extract<SessionDeepLink, { kind: "session-deep-link" }>;

/**
 * `companyId` is what a forced switch will use. An entry with `prepared` holds a session that is
 * already exchanged, so dropping the entry must also log that session out; `replacePending` does
 * this.
 */
type PendingEntry = { link: SessionLink; request: PendingDeepLinkRequest } & (
  | { kind: "company-switch"; companyId: string }
  | { kind: "account-switch-by-session-id" }
  | { kind: "account-switch-by-prepared-session"; prepared: PreparedDesktopSession }
);

/** Links that sign in or switch company. Any web page can send one, so none changes the account unasked. */
export class SessionLinks {
  /**
   * At most one question is open. A newer link replaces it, and an answer to the older one is then
   * stale.
   */
  private pending: PendingEntry | null = null;
  private awaitsSignIn = false;
  private readonly queue = new SerialQueue();
  private readonly coordinator: SessionCoordinator;

  constructor(private readonly options: SessionLinksOptions) {
    this.coordinator = options.coordinator;
  }

  getPendingDeepLinkRequest(): PendingDeepLinkRequest | null {
    return this.pending?.request ?? null;
  }

  /** The user is being sent to the sign-in page: its link needs no question, however many tries it takes. */
  expectSignIn(): void {
    // Stays false while somebody is signed in, so opening the page then gives no link a free pass
    // after a later logout.
    this.awaitsSignIn = this.signedInContext() === null;
  }

  isSignInExpected(): boolean {
    return this.awaitsSignIn;
  }

  onSignedIn(): void {
    // Ends the free pass, so a link that arrives after the next logout needs the user's word
    // again.
    this.awaitsSignIn = false;
  }

  /** `onActivating` is called once it is certain that a session link will be followed. */
  async handleDeepLink(url: string, onActivating: () => void = () => {}): Promise<DeepLinkOutcome> {
    const link = classifyDeepLink(url, DEEP_LINK_SCHEME);
    if (link.kind === "renderer-deep-link") return { handled: false, forwardUrl: url };
    if (link.kind === "invalid-session-deep-link") {
      this.options.diagnostics.reportInvalidAuthCallback(this.coordinator.getAppContext(), link.reason, link.routeKind);
      return { handled: true };
    }
    // One at a time: the second of two sign-in links must find the first one's account signed in.
    return this.queue.run("links", async () => {
      // Checked when the link's turn comes, not when it arrives, and with the dialog last, so it
      // opens only for a link that is neither expected nor met by a signed-in account. A declined
      // link still counts as handled, which keeps it from being forwarded, and leaves `pending` as
      // it was.
      if (this.signedInContext() || this.awaitsSignIn || (await this.options.confirmSignIn())) {
        onActivating();
        await this.follow(link);
      }
      return { handled: true, pendingRequest: this.pending?.request };
    });
  }

  async resolvePendingDeepLinkRequest({
    requestId,
    decision,
  }: DeepLinkSwitchDecision): Promise<DeepLinkSwitchResolution> {
    const entry = this.pending;
    // Also covers the case that nothing is pending, as `undefined` never equals a request ID.
    if (entry?.request.requestId !== requestId) return { status: "stale" };
    if (decision === "cancel") {
      await this.replacePending(null);
      return { status: "completed" };
    }
    // Taken out before the work starts, so a second answer with the same ID is stale and cannot
    // run the change twice.
    this.pending = null;
    if (entry.kind === "company-switch") {
      // The user has agreed to leave the running work, so the switch is forced; should it ask for
      // confirmation even so, `assertSwitched` throws.
      assertSwitched(await this.coordinator.switchCompany(entry.companyId, { force: true }));
    } else {
      await this.switchAccount(entry);
    }
    return { status: "completed" };
  }

  private signedInContext(): AppContext | null {
    const { status } = this.coordinator.getSnapshot();
    // A refresh in progress still has an account, and treating it as signed out would let a link
    // replace that account without a question.
    return status === "authenticated" || status === "refreshing" ? this.coordinator.getAppContext() : null;
  }

  private async follow(link: SessionLink): Promise<void> {
    // The newest link wins: an unanswered question is dropped before anything else, even if this
    // link then fails.
    await this.replacePending(null);
    const current = this.signedInContext();
    if (!current) {
      await this.coordinator.acceptDesktopSession(link.sessionId);
      return this.switchCompany(link, link.companyId);
    }
    // The session ID is not needed here, since the right account is already signed in.
    if (link.accountId === current.accountId) return this.switchCompany(link, link.companyId);
    if (link.accountId) {
      // The question is built from the link alone; `replaceAccount` exchanges the session ID once
      // the user has agreed.
      const request = requestFor(link, current, accountSwitch(link.accountId, link.companyId));
      return this.replacePending({ kind: "account-switch-by-session-id", link, request });
    }

    // Only the exchange tells whose session this is.
    const prepared = await this.coordinator.prepareDesktopSession(link.sessionId);
    // A company named in the link goes before the one the session came with.
    const companyId = link.companyId ?? prepared.appContext.companyId;
    if (prepared.appContext.accountId !== current.accountId) {
      const request = requestFor(link, current, accountSwitch(prepared.appContext.accountId, companyId));
      return this.replacePending({ kind: "account-switch-by-prepared-session", link, request, prepared });
    }
    // The current session stays in use, so the extra one is logged out first, before a failing
    // company switch could leave it behind.
    await this.coordinator.discardPreparedDesktopSession(prepared);
    await this.switchCompany(link, companyId);
  }

  private async switchCompany(link: SessionLink, companyId: string | null): Promise<void> {
    const current = this.coordinator.getAppContext();
    // A link without a company, or with the one already open, asks for nothing.
    if (!companyId || !current || current.companyId === companyId) return;
    // In a company that isn't the account's, the first request would end the session.
    await this.coordinator.confirmCompany(companyId);
    const result = await this.coordinator.switchCompany(companyId);
    // Running work turns the switch into a question with its counts, for example 2 sessions and 0
    // install jobs. Any other result is final here.
    if (result.status !== "confirmation_required") return assertSwitched(result);
    const request = requestFor(link, current, {
      kind: "confirm-company-switch",
      targetAccountId: result.targetContext.accountId,
      targetCompanyId: result.targetContext.companyId,
      runningSessionCount: result.runningSessionCount,
      runningInstallJobCount: result.runningInstallJobCount,
    });
    await this.replacePending({ kind: "company-switch", link, request, companyId });
  }

  private async switchAccount(entry: PendingEntry): Promise<void> {
    // Set once the protected work begins, to tell a failed draft save from a failure in the change
    // itself. The entry is put back only in the first case, and `??=` lets a question from a newer
    // link stand.
    let started = false;
    try {
      await this.options.withDraftSaveProtection(() => {
        started = true;
        return this.replaceAccount(entry);
      });
    } catch (error) {
      // Nothing has happened yet, so the user can answer the same question again.
      if (!started) this.pending ??= entry;
      throw error;
    }
  }

  private async replaceAccount(entry: PendingEntry): Promise<void> {
    const { coordinator } = this;
    try {
      // The old context is unloaded before the new session is accepted, so a failed unload leaves
      // the account as it was.
      const unloading = await coordinator.unloadContext({ reason: "auth.deeplink-account-switch" });
      if (unloading.status === "failed") throw new Error(unloading.error.message);
      if ("prepared" in entry) await coordinator.acceptPreparedDesktopSession(entry.prepared);
      else await coordinator.acceptDesktopSession(entry.link.sessionId);
      await this.switchCompany(entry.link, entry.request.targetCompanyId);
    } catch (error) {
      // The unload may already have gone through, so the context that is still committed is
      // synchronised again before the error goes on.
      await coordinator.resyncCommittedContext();
      throw error;
    }
  }

  private async replacePending(entry: PendingEntry | null): Promise<void> {
    const dropped = this.pending;
    // Set before the logout is awaited, so nobody can read or answer the dropped question
    // meanwhile.
    this.pending = entry;
    if (dropped && "prepared" in dropped) await this.coordinator.discardPreparedDesktopSession(dropped.prepared);
  }
}

function accountSwitch(targetAccountId: string, targetCompanyId: string | null) {
  return { kind: "confirm-account-switch", targetAccountId, targetCompanyId };
}

function requestFor({ routeKind, source }: SessionLink, current: AppContext, change: object): PendingDeepLinkRequest {
  const from = { currentAccountId: current.accountId, currentCompanyId: current.companyId };
  // `change` is typed as a bare `object`, so this check is what makes sure that the parts form a
  // valid request.
  return checked(PendingDeepLinkRequest, { requestId: randomUUID(), routeKind, source, ...from, ...change });
}

function assertSwitched(result: SwitchContextResult): void {
  // "noop" is a success too: the company was already the right one.
  if (result.status === "switched" || result.status === "noop") return;
  throw new Error(result.status === "failed" ? result.error.message : "Unexpected company switch result");
}
