import { createContext, use, useEffect, useRef } from "react";
import type { VirtualPreviewListHandle } from "../virtual/VirtualPreviewList.tsx";
import { holdsAnchor, type MarkdownNode } from "./markdownTree.ts";

/** A new one for each click on a link within the document. */
export interface MarkdownAnchorTarget {
  id: string;
  /** The rows that have been scrolled to for it: a list that comes into view again must stay where it was left. */
  reached: WeakSet<MarkdownNode>;
}

export const MarkdownAnchorTargetContext = createContext<MarkdownAnchorTarget | undefined>(undefined);

/** Gives the ref for a list of these rows, which then scrolls to the one that holds the anchor. */
export function useAnchorFollower(rows: MarkdownNode[]) {
  const list = useRef<VirtualPreviewListHandle>(null);
  const target = use(MarkdownAnchorTargetContext);
  useEffect(() => {
    const row = target && rows.find((it) => holdsAnchor(it, target.id));
    if (!row || target.reached.has(row)) return;
    target.reached.add(row);
    list.current?.scrollToIndex(rows.indexOf(row));
  }, [target, rows]);
  return list;
}

/** The id that a click asks for, if it was on a link within the document. */
export function clickedAnchorOf(clicked: EventTarget): string | undefined {
  const href = clicked instanceof Element ? clicked.closest("a")?.getAttribute("href") : undefined;
  try {
    return href?.startsWith("#") ? decodeURIComponent(href.slice(1)) : undefined;
  } catch {
    // A malformed escape names no anchor.
    return undefined;
  }
}
