import { type ClassValue, clsx } from "clsx";
import { extendTailwindMerge } from "tailwind-merge";

// The utilities of tokens.css have to be named here, else they never replace their own kind.
const merge = extendTailwindMerge({
  extend: {
    theme: {
      animate: ["popup", "toast", "fade", "hint", "caret"],
      ease: ["thumb"],
      text: ["initials"],
      blur: ["backdrop"],
    },
    classGroups: {
      z: [{ z: ["backdrop", "surface", "popover", "tooltip", "feedback", "mask", "toast", "loading"] }],
      "bg-color": ["surface-frame", "surface-sheet"],
      shadow: ["shadow-signal"],
      px: ["page-x"],
    },
  },
});

/** Joins class names; of two utilities of the same kind, the later one stays. */
export function cn(...values: ClassValue[]): string {
  return merge(clsx(values));
}
