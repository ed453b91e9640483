import type { ReactNode } from "react";

/** Whether React would draw something for this node. The number 0 is content. */
export function hasContent(node: ReactNode): boolean {
  return node !== undefined && node !== null && node !== "" && typeof node !== "boolean";
}
