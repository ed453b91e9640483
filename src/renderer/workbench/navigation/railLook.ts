/** A row of the expanded navigation. It takes its height from the caller. */
export const NAV_ROW =
  "focus-ring flex w-full shrink-0 select-none items-center gap-2.5 rounded-md px-2.5 text-left text-gray-700 text-sm hover:bg-gray-50";

/** A square of the collapsed navigation. */
export const RAIL_BUTTON =
  "focus-ring relative grid size-10 shrink-0 select-none place-items-center rounded-md text-gray-600 hover:bg-gray-50 data-popup-open:aria-expanded:bg-gray-100";

/** The chosen place is a piece of the white sheet. */
export const CHOSEN = "bg-background text-foreground shadow-xs hover:bg-background";
