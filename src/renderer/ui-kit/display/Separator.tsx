/*
 * Draws a line one pixel thick: a horizontal one takes the full width, a vertical one stretches to
 * the height of the flex row it stands in.
 */
import { Separator as Primitive } from "@base-ui/react/separator";
import { cn } from "../cn.ts";
import type { PropsOf } from "../PropsOf.ts";

export function Separator({ orientation = "horizontal", className, ...props }: PropsOf<typeof Primitive>) {
  return (
    <Primitive
      data-slot="separator"
      orientation={orientation}
      className={cn(
        "shrink-0 bg-border",
        orientation === "horizontal" ? "h-px w-full" : "w-px self-stretch",
        className,
      )}
      {...props}
    />
  );
}
