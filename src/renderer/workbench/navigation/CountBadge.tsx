import { cn } from "../../ui-kit/cn.ts";

const HIGHEST_COUNT = 99;
const ON_ICON =
  "pointer-events-none absolute top-1 left-5.5 grid h-3.5 min-w-3.5 -translate-x-[calc(50%-7px)] place-items-center rounded-full bg-gray-700 px-1 text-2xs text-white";

/** At the end of a row, or with `onIcon` in the corner of a square button. */
export function CountBadge({ count, onIcon, className }: { count: number; onIcon?: boolean; className?: string }) {
  if (count <= 0) return null;
  return (
    <span data-slot="count" className={cn("font-medium", onIcon ? ON_ICON : "text-gray-600 text-xs", className)}>
      {count > HIGHEST_COUNT ? `${HIGHEST_COUNT}+` : count}
    </span>
  );
}
