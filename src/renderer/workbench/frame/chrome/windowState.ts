import { useEffect, useState, useSyncExternalStore } from "react";

const FOCUS_CHECK_MS = 5000;

export function isMac(): boolean {
  return window.desktopAPI.platform === "darwin";
}

export function useIsFullScreen(): boolean {
  const { isFullScreen, onFullScreenChanged } = window.desktopAPI;
  return useWindowFlag("full screen", isFullScreen, onFullScreenChanged);
}

/** Shown and not minimized. */
export function useIsWindowVisible(): boolean {
  const { getWindowVisibility, onWindowVisibilityChanged } = window.desktopAPI;
  return useWindowFlag("visibility", getWindowVisibility, onWindowVisibilityChanged);
}

/** Whoever works in another window sees nothing of this one that lies beneath. No system tells a page that it is covered. */
export function useHasWindowFocus(): boolean {
  return useSyncExternalStore(listenToFocus, () => document.hasFocus());
}

function listenToFocus(onChange: () => void): () => void {
  const ending = new AbortController();
  for (const event of ["focus", "blur"]) addEventListener(event, onChange, { signal: ending.signal });
  // From an embedded page the focus leaves the window without an event here.
  const timer = setInterval(onChange, FOCUS_CHECK_MS);
  return () => {
    ending.abort();
    clearInterval(timer);
  };
}

/** False until known. An event is newer than the answer to the first read. */
function useWindowFlag(
  name: string,
  read: () => Promise<boolean>,
  listen: (listener: (flag: boolean) => void) => () => void,
): boolean {
  const [flag, setFlag] = useState<boolean>();
  useEffect(() => {
    read().then(
      (answer) => setFlag((heard) => heard ?? answer),
      (error) => console.warn(`[workbench] Failed to read window ${name}`, error),
    );
    return listen(setFlag);
  }, [name, read, listen]);
  return flag ?? false;
}
