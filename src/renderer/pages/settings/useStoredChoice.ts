import { useState } from "react";
import type { Reading } from "./useReading.ts";

/**
 * Shows a choice at once, and takes it back when it can't be stored. `store` resolves with what is stored then. One at a
 * time: disable the control while `isStoring`.
 */
export function useStoredChoice<Value>(
  { value, update }: Pick<Reading<Value>, "value" | "update">,
  store: (choice: Value) => Promise<Value>,
  tellFailure = () => {},
) {
  const [isStoring, setStoring] = useState(false);

  async function choose(choice: Value): Promise<void> {
    if (isStoring || value === undefined || choice === value) return;
    setStoring(true);
    update(choice);
    try {
      update(await store(choice));
    } catch {
      update(value);
      tellFailure();
    } finally {
      setStoring(false);
    }
  }

  return { isStoring, choose };
}
