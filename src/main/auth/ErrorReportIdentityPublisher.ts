import { type AppContext, type ErrorReportIdentity, isSameContext } from "@korvane/protocol";
import type { ErrorReportIdentityUpdate } from "#shared/auth/sessionRecords.ts";

/** Whose error reports they are, for every process. The generation lets a receiver drop an update that comes late. */
export class ErrorReportIdentityPublisher {
  private current: ErrorReportIdentityUpdate = { generation: 0, identity: null };

  constructor(private readonly publish: (update: ErrorReportIdentityUpdate) => void) {}

  getCurrent(): ErrorReportIdentityUpdate {
    return this.current;
  }

  /** Another context starts without a profile. */
  setAppContext(context: AppContext | null): void {
    const { identity } = this.current;
    if (context ? isSameContext(context, identity) : !identity) return;
    this.update(context && { ...context, email: null, name: null });
  }

  /** False for a profile of another context than the current one. */
  setProfile(identity: ErrorReportIdentity): boolean {
    if (!isSameContext(identity, this.current.identity)) return false;
    this.update(identity);
    return true;
  }

  private update(identity: ErrorReportIdentity | null): void {
    this.current = { generation: this.current.generation + 1, identity };
    this.publish(this.current);
  }
}
