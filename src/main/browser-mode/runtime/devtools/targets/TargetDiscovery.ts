import type { CdpConnection } from "../connection/CdpConnection.ts";
import { type CdpFields, fieldsOf } from "../connection/cdpFields.ts";
import { listTargets } from "./targetInfo.ts";

export interface TargetListener {
  /** For a target that exists, appears or changes; possibly several times for one state. */
  onTarget(description: CdpFields): void;
  onDestroyed?(targetId: string): void;
}

/** Follows the browser's targets for one listener. Any number of them work side by side on a connection. */
export class TargetDiscovery {
  private readonly known = new Map<unknown, CdpFields>();
  /** Events that follow the list on the wire can be handled before it, and would be undone by it. */
  private destroyedWhileListing: Set<unknown> | undefined;
  private removals: (() => void)[] = [];
  private stopped = false;

  constructor(
    private readonly connection: Pick<CdpConnection, "send" | "onEvent">,
    private readonly listener: TargetListener,
  ) {}

  /** Resolves once the listener has been told of every target that exists. Events go on arriving after a failure. */
  async start(): Promise<void> {
    const { connection } = this;
    this.removals = [
      connection.onEvent("Target.targetCreated", ({ targetInfo }) => this.report(fieldsOf(targetInfo))),
      connection.onEvent("Target.targetInfoChanged", ({ targetInfo }) => this.handleChanged(fieldsOf(targetInfo))),
      connection.onEvent("Target.targetDestroyed", ({ targetId }) => this.handleDestroyed(targetId)),
    ];
    await connection.send("Target.setDiscoverTargets", { discover: true });
    if (!this.stopped) await this.reportExisting();
  }

  stop(): void {
    this.stopped = true;
    for (const remove of this.removals.splice(0)) remove();
  }

  private async reportExisting(): Promise<void> {
    const destroyed = new Set<unknown>();
    this.destroyedWhileListing = destroyed;
    try {
      for (const target of (await listTargets(this.connection)).map(fieldsOf)) {
        if (!this.stopped && !destroyed.has(target.targetId)) this.report(target);
      }
    } finally {
      this.destroyedWhileListing = undefined;
    }
  }

  /**
   * The browser also calls it a change when a session attaches, or detaches as its page closes, and may tell a new title
   * only then. Listeners answer a change by attaching, so passing those on would keep them and the browser busy for ever.
   */
  private handleChanged(target: CdpFields): void {
    const before = this.known.get(target.targetId);
    if (before?.url === target.url && before?.attached !== target.attached) this.known.set(target.targetId, target);
    else this.report(target);
  }

  private handleDestroyed(targetId: unknown): void {
    this.known.delete(targetId);
    this.destroyedWhileListing?.add(targetId);
    if (typeof targetId === "string") this.listener.onDestroyed?.(targetId);
  }

  private report(target: CdpFields): void {
    this.known.set(target.targetId, target);
    this.listener.onTarget(target);
  }
}
