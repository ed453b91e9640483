import { useCallback, useState } from "react";
import { flushSync } from "react-dom";

interface OpenChild {
  sessionId: string;
  iconIndex: number;
  opener: Element | null;
}

/** The child session that lies over the conversation. Closing it gives the focus back. */
export function useOpenChild() {
  const [child, setChild] = useState<OpenChild | null>(null);
  const openChild = useCallback(
    (sessionId: string, iconIndex: number) => setChild({ sessionId, iconIndex, opener: document.activeElement }),
    [],
  );

  function closeChild(): void {
    // The opener is inert until the overlay has gone.
    flushSync(() => setChild(null));
    if (child?.opener instanceof HTMLElement) child.opener.focus();
  }

  return { child, openChild, closeChild };
}
