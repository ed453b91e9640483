import { useId } from "react";
import type { MarkdownElement } from "./markdownTree.ts";

/** An element that has no place in the source isn't recognized when it is drawn again. */
export function usePositionKey(kind: "code" | "list" | "quote" | "table", { properties }: MarkdownElement): string {
  const ownId = useId();
  return `markdown-${kind}:${properties.dataSource ?? ownId}`;
}
