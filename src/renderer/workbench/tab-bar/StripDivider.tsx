import { cn } from "../../ui-kit/cn.ts";

/** A gap with a thin line in it. The lines go while something is dragged past them. */
export function StripDivider({ width, className }: { width: number; className?: string }) {
  return (
    <span
      className={cn("mb-[11px] flex h-4 shrink-0 justify-center group-has-data-dragging/strip:invisible", className)}
      style={{ width }}
    >
      <span className="w-px bg-gray-300" />
    </span>
  );
}
