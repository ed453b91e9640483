import { raceWithSignal } from "#shared/failures/raceWithSignal.ts";
import { ListenerSet } from "#shared/ListenerSet.ts";
import type { InstallState } from "./installManagedPlugin.ts";
import { cancellationError } from "./ManagedPluginError.ts";

type Report = (state: InstallState) => void;

/** A slow line gets its plugin within that, and a program that hangs doesn't run for ever. */
const BACKGROUND_LIMIT_MS = 30 * 60_000;

/**
 * One plugin's installation, and the launches that wait for it. It goes on as long as one of them does, and after one
 * that ran out of time, since the next launch would only have to begin anew.
 */
export class SharedPreparation {
  /** Never rejects. */
  readonly settled: Promise<void>;
  private readonly outcome: Promise<void>;
  private readonly controller = new AbortController();
  private readonly subscribers = new ListenerSet<[InstallState]>();
  private isInBackground = false;

  constructor(
    readonly extensionId: string,
    install: (signal: AbortSignal, report: Report) => Promise<void>,
  ) {
    this.outcome = install(this.controller.signal, (state) => this.subscribers.emit(state));
    this.settled = this.outcome.catch(() => {});
  }

  get isAbandoned(): boolean {
    return this.controller.signal.aborted;
  }

  /** The last to be cancelled ends the installation, and waits until that has cleared up behind it. */
  async join(signal: AbortSignal, report: Report): Promise<void> {
    const leave = this.subscribers.add(report);
    try {
      await raceWithSignal(this.outcome, signal);
    } finally {
      leave();
      if (signal.aborted) await this.giveUp(signal);
    }
  }

  private async giveUp(signal: AbortSignal): Promise<void> {
    if (cancellationError(signal).code === "BROWSER_PLUGIN_PREPARE_TIMEOUT") return this.goOnInBackground(signal);
    if (this.isInBackground || this.subscribers.size > 0) return;
    this.controller.abort(signal.reason);
    await this.settled;
  }

  private goOnInBackground({ reason }: AbortSignal): void {
    if (this.isInBackground) return;
    this.isInBackground = true;
    const limit = setTimeout(() => this.controller.abort(reason), BACKGROUND_LIMIT_MS).unref();
    void this.settled.then(() => clearTimeout(limit));
  }
}
