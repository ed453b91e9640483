import { ListenerSet } from "#shared/ListenerSet.ts";
import { raceWithSignal } from "../raceWithSignal.ts";
import type { InstallState } from "./installManagedPlugin.ts";

type Report = (state: InstallState) => void;

/** One plugin's installation, and the launches that wait for it. It goes on as long as one of them does. */
export class SharedPreparation {
  /** Never rejects. */
  readonly settled: Promise<void>;
  private readonly outcome: Promise<void>;
  private readonly controller = new AbortController();
  private readonly subscribers = new ListenerSet<[InstallState]>();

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

  /** The last to give up ends the installation, and waits until that has cleared up behind it. */
  async join(signal: AbortSignal, report: Report): Promise<void> {
    const leave = this.subscribers.add(report);
    try {
      await raceWithSignal(this.outcome, signal);
    } finally {
      leave();
      if (signal.aborted && this.subscribers.size === 0) {
        this.controller.abort(signal.reason);
        await this.settled;
      }
    }
  }
}
