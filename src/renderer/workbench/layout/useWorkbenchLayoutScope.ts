import { useEffect, useLayoutEffect, useSyncExternalStore } from "react";
import { useSessionScope } from "../../shell/state/sessionScope.ts";
import { layoutStorageKey, writeLayoutSoon } from "./storedLayout.ts";
import { useWorkbenchLayoutBoundStore } from "./useWorkbenchLayoutBoundStore.ts";

/** Keeps the layout store on the window's width and the signed-in company. */
export function useWorkbenchLayoutScope(): void {
  const width = useSyncExternalStore(onWindowResize, () => window.innerWidth);
  const scope = useSessionScope();

  useLayoutEffect(() => {
    const store = useWorkbenchLayoutBoundStore.getState();
    // A restart of the agent builds the frame anew, which is no reason to close a pinned column.
    if (store.viewportWidth === width && store.persistenceScopeKey === layoutStorageKey(scope)) return;
    store.setViewportWidth(width);
    store.initialize(scope);
  }, [width, scope]);

  useEffect(() => {
    window.addEventListener("pagehide", writeLayoutSoon.flush);
    return () => window.removeEventListener("pagehide", writeLayoutSoon.flush);
  }, []);
}

function onWindowResize(listener: () => void): () => void {
  window.addEventListener("resize", listener);
  return () => window.removeEventListener("resize", listener);
}
