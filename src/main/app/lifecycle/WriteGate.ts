import { once } from "es-toolkit";

/** Every write of a local store passes here, so that a backup export or import can have the stores to itself. */
export class WriteGate {
  private maintenanceActive = false;
  private activeWrites = 0;
  private idleWaiters: (() => void)[] = [];

  /** Refuses new writes at once and waits for those in flight. Resolves with the function that opens the gate again. */
  async enter(): Promise<() => void> {
    if (this.maintenanceActive) throw refusal("Data transfer is already in progress");
    this.maintenanceActive = true;
    if (this.activeWrites > 0) await new Promise<void>((wake) => this.idleWaiters.push(wake));
    return once(() => {
      this.maintenanceActive = false;
    });
  }

  assertWritable(): void {
    if (this.maintenanceActive) throw refusal("Data transfer is in progress. Please try again after it completes.");
  }

  async runWrite<Result>(write: () => Result | Promise<Result>): Promise<Result> {
    this.assertWritable();
    this.activeWrites++;
    try {
      return await write();
    } finally {
      this.activeWrites--;
      if (this.activeWrites === 0) for (const wake of this.idleWaiters.splice(0)) wake();
    }
  }
}

function refusal(message: string): Error {
  return Object.assign(new Error(message), { code: "DATA_TRANSFER_IN_PROGRESS" });
}
