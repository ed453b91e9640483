/*
 * Holds one identity fetched from the identity service and gives it out only while the session
 * still has the same token and context. `get` answers at once and never fetches, so it gives null
 * until a `refresh` has succeeded.
 */
import { isSameContext } from "@korvane/protocol";
import type { TelemetryIdentity } from "../telemetry/analytics/createTelemetryService.ts";
import type { IdentityClient } from "./identityClient.ts";
import type { SessionCoordinator } from "./session/sessionCoordinator.ts";

/** The names that analytics events carry. They hold for the context and the token they were read with. */
export class TelemetryIdentityCache {
  private entry: { identity: TelemetryIdentity; accessToken: string } | null = null;
  private reading: Promise<void> | undefined;

  constructor(
    private readonly session: Pick<SessionCoordinator, "getAppContext" | "getAccessToken">,
    private readonly identityClient: Pick<IdentityClient, "fetchMe">,
  ) {}

  get(): TelemetryIdentity | null {
    const { entry, session } = this;
    const isCurrent = entry?.accessToken === session.getAccessToken();
    // A mismatch discards the entry for good; switching back to the earlier context needs a new
    // `refresh`.
    if (!isCurrent || !isSameContext(entry?.identity, session.getAppContext())) this.entry = null;
    return this.entry?.identity ?? null;
  }

  refresh(): Promise<void> {
    // Calls that overlap share one read and its failure. `finally` clears the field after a
    // failure too, so the next call tries again.
    this.reading ??= this.read().finally(() => {
      this.reading = undefined;
    });
    return this.reading;
  }

  private async read(): Promise<void> {
    // Both are taken before the wait. If the session changes during the fetch, the entry carries
    // the old token or context and `get` rejects it.
    const [context, accessToken] = [this.session.getAppContext(), this.session.getAccessToken()];
    if (!context || !accessToken) return;
    const profile = await this.identityClient.fetchMe(accessToken, context.companyId);
    const { accountId, displayName, companyName, orgUnitId, orgUnitName } = profile;
    // One missing name is enough to store null, so an identity is complete or absent.
    const isUsable = accountId === context.accountId && displayName && companyName && orgUnitId && orgUnitName;
    this.entry = isUsable
      ? { accessToken, identity: { ...context, displayName, companyName, orgUnitId, orgUnitName } }
      : null;
  }
}
