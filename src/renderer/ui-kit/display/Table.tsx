/*
 * Styles the native table elements, each part passing its attributes on to its own element. The
 * parts work together through CSS alone: header and body adjust the rows that `TableRow` styles.
 */
import type { ComponentProps } from "react";
import { cn } from "../cn.ts";

/**
 * Cells don't wrap, so a wide table scrolls in its container. One with a checkbox drops its right
 * padding.
 */
const CELL = "h-10 whitespace-nowrap px-3 align-middle has-[[role=checkbox]]:pr-0";

/**
 * `className` and the other props go to the table, not to the scrolling container.
 */
export function Table({ className, ...props }: ComponentProps<"table">) {
  return (
    <div data-slot="table-container" className="relative w-full overflow-x-auto">
      <table data-slot="table" className={cn("w-full caption-bottom text-sm", className)} {...props} />
    </div>
  );
}

/**
 * Takes back the hover tint that `TableRow` gives its rows.
 */
export function TableHeader({ className, ...props }: ComponentProps<"thead">) {
  return <thead data-slot="table-header" className={cn("*:hover:bg-transparent", className)} {...props} />;
}

/**
 * The last row goes without its bottom border.
 */
export function TableBody({ className, ...props }: ComponentProps<"tbody">) {
  return <tbody data-slot="table-body" className={cn("*:last:border-b-0", className)} {...props} />;
}

/** `data-state="selected"` marks the chosen row. */
export function TableRow({ className, ...props }: ComponentProps<"tr">) {
  return (
    <tr
      data-slot="table-row"
      className={cn(
        "border-border border-b hover:bg-gray-50 has-aria-expanded:bg-gray-50 data-[state=selected]:bg-primary-tint",
        className,
      )}
      {...props}
    />
  );
}

export function TableHead({ className, ...props }: ComponentProps<"th">) {
  return (
    <th
      data-slot="table-head"
      className={cn(CELL, "text-left font-medium text-muted-foreground", className)}
      {...props}
    />
  );
}

export function TableCell({ className, ...props }: ComponentProps<"td">) {
  return <td data-slot="table-cell" className={cn(CELL, className)} {...props} />;
}
