import type { KeyboardEvent, KeyboardEventHandler } from "react";

const INPUT_METHOD_KEY_CODE = 229;

/** Whether an input method has taken this key, as it does with the Enter that picks a word. */
export function isComposingKey({ nativeEvent }: Pick<KeyboardEvent, "nativeEvent">): boolean {
  return nativeEvent.isComposing || nativeEvent.keyCode === INPUT_METHOD_KEY_CODE;
}

/** Keeps an input method's keys from the handler, and from the handlers of every element around the field. */
export function withoutComposingKeys<Target>(handler?: KeyboardEventHandler<Target>): KeyboardEventHandler<Target> {
  return (event) => {
    if (isComposingKey(event)) event.stopPropagation();
    else handler?.(event);
  };
}
