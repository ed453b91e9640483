import { useCallback, useSyncExternalStore } from "react";
import { onceAFrame } from "../../ui-kit/onceAFrame.ts";

/** For a store that changes with every piece of text: React hears of it at most once a frame. */
export function useStoreOnceAFrame<Value>(subscribe: (listener: () => void) => () => void, read: () => Value): Value {
  const subscribeByFrame = useCallback(
    (onChange: () => void) => {
      const { request, cancel } = onceAFrame(onChange);
      const unsubscribe = subscribe(request);
      return () => {
        unsubscribe();
        cancel();
      };
    },
    [subscribe],
  );
  return useSyncExternalStore(subscribeByFrame, read);
}
