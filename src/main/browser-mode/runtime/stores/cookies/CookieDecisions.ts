import type { CookieDecision } from "#shared/browser-mode/runtimeStates.ts";

const PATIENCE_MS = 30_000;

/** The launches that wait to hear whether they may go on without the store's cookies. */
export class CookieDecisions {
  private readonly waiting = new Map<string, (decision: CookieDecision) => void>();

  /** No answer in time, and a close of the store, count as "cancel". */
  wait(storeId: string, signal: AbortSignal): Promise<CookieDecision> {
    return new Promise((resolve) => {
      const settle = (decision: CookieDecision) => {
        clearTimeout(timer);
        signal.removeEventListener("abort", cancel);
        this.waiting.delete(storeId);
        resolve(decision);
      };
      const cancel = () => settle("cancel");
      const timer = setTimeout(cancel, PATIENCE_MS);
      signal.addEventListener("abort", cancel);
      this.waiting.set(storeId, settle);
    });
  }

  resolve(storeId: string, decision: CookieDecision): void {
    this.waiting.get(storeId)?.(decision);
  }
}
