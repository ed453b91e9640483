/*
 * Shares the look of a step's row, button and icon among the line components.
 */
import { cn } from "../../../../ui-kit/cn.ts";
import type { ToolStatus } from "../../../runtime/tools/toolStatus.ts";

export const stepRow = "flex w-full min-w-0 items-center gap-2 rounded-sm py-0.5 text-left text-sm text-gray-600";
/**
 * The hover colour applies to enabled buttons alone, so a chip without a handler doesn't react to
 * the pointer.
 */
export const stepButton = `${stepRow} focus-ring enabled:hover:text-foreground`;

/**
 * Without a status the icon is grey, as in the titles of folding steps.
 */
export function stepIcon(status?: ToolStatus) {
  const className = cn("shrink-0", status === "failed" ? "text-destructive" : "text-gray-500");
  return { size: 16, className, "aria-hidden": true };
}
