import { cn } from "../../../ui-kit/cn.ts";

/** A chip in the user's own words, in the composer and in a sent message. */
export function chipClasses(selected: boolean): string {
  return cn(
    "inline-flex h-5 max-w-full items-center gap-1 whitespace-nowrap rounded-sm bg-primary-tint px-1 align-bottom font-medium text-primary text-xs [&_svg]:shrink-0",
    selected && "ring-1 ring-primary",
  );
}

export const CHIP_TITLE = "max-w-47.5 truncate";
