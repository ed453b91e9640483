import { useEffect, useState } from "react";

export function useRunningStoreIds(): string[] {
  const [storeIds, setStoreIds] = useState<string[]>([]);
  useEffect(() => {
    function ask() {
      window.browserModeAPI.getSnapshot().then(
        ({ runtimes }) =>
          setStoreIds(
            runtimes.flatMap(({ target, status }) =>
              target.kind === "store" && status === "running" ? target.storeId : [],
            ),
          ),
        // The next event asks again.
        () => {},
      );
    }
    ask();
    return window.browserModeAPI.onEvent(({ type }) => type.startsWith("runtime:") && ask());
  }, []);
  return storeIds;
}
