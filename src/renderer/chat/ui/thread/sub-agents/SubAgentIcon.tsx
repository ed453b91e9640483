/*
 * Draws a small square with a child session's number, in a colour that follows from the same
 * index. It is hidden from screen readers.
 */
import { cn } from "../../../../ui-kit/cn.ts";

/**
 * The colours repeat after seven: index 0 shows 1 in blue, and index 7 shows 8 in blue again. The
 * index must not be negative.
 */
const TINTS = [
  "bg-tag-blue text-tag-blue-strong",
  "bg-tag-orange text-tag-orange-strong",
  "bg-tag-green text-tag-green-strong",
  "bg-tag-purple text-tag-purple-strong",
  "bg-tag-amber text-tag-amber-strong",
  "bg-tag-pink text-tag-pink-strong",
  "bg-tag-cyan text-tag-cyan-strong",
];

/** A child session's number and colour, the same in the thread and above its transcript. */
export function SubAgentIcon({ iconIndex, size = 16 }: { iconIndex: number; size?: 16 | 20 }) {
  return (
    <span
      aria-hidden
      className={cn(
        "grid shrink-0 place-items-center rounded-sm px-0.5 font-semibold",
        size === 16 ? "h-4 min-w-4 text-2xs" : "h-5 min-w-5 text-xs",
        TINTS[iconIndex % TINTS.length],
      )}
    >
      {iconIndex + 1}
    </span>
  );
}
