import { useState } from "react";

/**
 * The value of a control: its owner's when `value` is given (`null` counts as given), else its own.
 * The setter reports every change either way.
 */
export function useControllableState<Value>(
  value: Value | undefined,
  defaultValue: Value,
  onChange?: (value: Value) => void,
): [Value, (value: Value) => void] {
  const [ownValue, setOwnValue] = useState(defaultValue);

  function change(next: Value) {
    // Also while controlled: an owner that answers a clearing with `undefined` must not bring an old value back.
    setOwnValue(next);
    onChange?.(next);
  }

  return [value === undefined ? ownValue : value, change];
}
