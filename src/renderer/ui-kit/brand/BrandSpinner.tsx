/*
 * Lays a turning ring over a square box and centres the mark in it; the mark is a sibling of the
 * ring, so it stands still.
 */
import { cn } from "../cn.ts";
import type { DrawingProps } from "./DrawingProps.ts";
import { Mark } from "./Mark.tsx";

/**
 * At the default size of 64 the mark is 24 pixels wide, which leaves room inside the ring.
 */
const MARK_SHARE = 0.375;

/** The arc that turns around the still mark, for a whole window or page that waits. */
export function BrandSpinner({ size = 64, className }: DrawingProps) {
  return (
    <span
      data-slot="brand-spinner"
      className={cn("relative grid shrink-0 place-items-center", className)}
      style={{ width: size, height: size }}
    >
      <svg
        aria-hidden="true"
        viewBox="0 0 80 80"
        fill="none"
        strokeWidth="3"
        className="absolute inset-0 animate-spin motion-reduce:animate-none"
      >
        <circle cx="40" cy="40" r="35" className="stroke-gray-200" />
        <path d="M40 5a35 35 0 0 1 35 35" strokeLinecap="round" className="stroke-primary" />
      </svg>
      <Mark size={size * MARK_SHARE} />
    </span>
  );
}
