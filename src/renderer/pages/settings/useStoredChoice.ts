import { useState } from "react";
import type { Reading } from "./useReading.ts";

/** Shows a choice at once, and takes it back when it can't be stored. One at a time. */
export function useStoredChoice<Value>({ value, update }: Pick<Reading<Value>, "value" | "update">) {
  const [isStoring, setStoring] = useState(false);

  /** `store` resolves with what is stored then. */
  async function choose(choice: Value, store: () => Promise<Value>, tellFailure?: () => void): Promise<void> {
    if (isStoring || value === undefined || choice === value) return;
    setStoring(true);
    update(choice);
    try {
      update(await store());
    } catch {
      update(value);
      tellFailure?.();
    } finally {
      setStoring(false);
    }
  }

  // Nor can anything be chosen before it is known what that would replace.
  return { isDisabled: isStoring || value === undefined, choose };
}
