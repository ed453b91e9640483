import { useEffect, useState } from "react";
import { isFocusFree } from "./fieldInUse.ts";

/** For what lies over the page without being a popup of the library: when it goes, the focus is again where it was before. */
export function useFocusReturn(): void {
  const [before] = useState(() => document.activeElement);
  useEffect(() => {
    // The page beneath may be inert until all is drawn.
    const giveBack = () => before instanceof HTMLElement && isFocusFree() && before.focus({ preventScroll: true });
    return () => void setTimeout(giveBack);
  }, [before]);
}
