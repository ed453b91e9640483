import type { ReactNode } from "react";
import { createRoot } from "react-dom/client";
import { withTextsOfWindow } from "./KitTextsProvider.tsx";

/** Draws `content` on a React root of its own at the end of `parent`; the function returned takes it away again. */
export function mountDetached(parent: Element, content: ReactNode): () => void {
  const element = parent.appendChild(document.createElement("div"));
  const root = createRoot(element);
  root.render(withTextsOfWindow(content));
  return () => {
    element.remove();
    // The caller may be an effect's cleanup, and React refuses to unmount one root while it works on another.
    queueMicrotask(() => root.unmount());
  };
}
