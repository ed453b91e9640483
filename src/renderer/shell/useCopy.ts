import { useEffect, useState } from "react";
import { copyTextToClipboard } from "./copyTextToClipboard.ts";

/** For a button that says "Copied" for a moment. When the clipboard refuses, it just doesn't say so. */
export function useCopy(shownForMs: number, onCopied?: () => void) {
  const [copies, setCopies] = useState(0);
  useEffect(() => {
    if (copies === 0) return;
    const timer = setTimeout(() => setCopies(0), shownForMs);
    return () => clearTimeout(timer);
  }, [copies, shownForMs]);

  return {
    isCopied: copies > 0,
    copy: (text: string) =>
      void copyTextToClipboard(text).then(
        () => {
          setCopies((count) => count + 1);
          onCopied?.();
        },
        () => setCopies(0),
      ),
  };
}
