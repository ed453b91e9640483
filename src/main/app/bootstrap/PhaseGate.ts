/** Opens or fails once; whoever waits, before or after, gets that outcome. */
export class PhaseGate<Value> {
  private resolve: (value: Value) => void = () => {};
  private reject: (failure: unknown) => void = () => {};
  private readonly outcome = new Promise<Value>((resolve, reject) => {
    this.resolve = resolve;
    this.reject = reject;
  });

  constructor() {
    // A failed start-up is reported once, by the orchestrator; a gate that nobody waits for has nothing to add.
    this.outcome.catch(() => {});
  }

  open(value: Value): void {
    this.resolve(value);
  }

  fail(failure: unknown): void {
    this.reject(failure);
  }

  wait(): Promise<Value> {
    return this.outcome;
  }
}
