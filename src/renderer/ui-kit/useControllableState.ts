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
  const [initialValue] = useState(defaultValue);
  const [ownValue, setOwnValue] = useState(defaultValue);
  // An owner that goes back to `undefined`, as a form does when it is reset, must not bring an old value back.
  if (value !== undefined && !Object.is(ownValue, initialValue)) setOwnValue(initialValue);

  function change(next: Value) {
    if (value === undefined) setOwnValue(next);
    onChange?.(next);
  }

  return [value === undefined ? ownValue : value, change];
}
