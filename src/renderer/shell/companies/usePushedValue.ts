import { useEffect, useState } from "react";

/**
 * A value that the main process holds: read once, then replaced by every push. Null until it is known.
 * Both functions must keep their identity, as the bridge's own do.
 */
export function usePushedValue<Value>(
  read: () => Promise<Value | null>,
  onPush: (listener: (value: Value | null) => void) => () => void,
) {
  // Undefined: nothing has been heard yet.
  const [value, setValue] = useState<Value | null>();
  useEffect(() => {
    read().then(
      (first) => setValue((pushed) => (pushed === undefined ? first : pushed)),
      // A failed read counts as none; the next push puts it right.
      () => {},
    );
    return onPush(setValue);
  }, [read, onPush]);
  return [value ?? null, setValue] as const;
}
