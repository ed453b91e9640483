import { useEffect, useState } from "react";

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
