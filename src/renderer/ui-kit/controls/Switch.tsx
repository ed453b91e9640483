/*
 * Renders a switch with optional words beside it. The words name the switch but don't operate it,
 * as they stand in a span and not in a label. The primitive holds the state unless the caller
 * passes `checked`.
 */
import { Switch as Primitive } from "@base-ui/react/switch";
import { useId } from "react";
import { cn } from "../cn.ts";
import { hasContent } from "../hasContent.ts";
import type { PropsOf } from "../PropsOf.ts";

export interface SwitchProps extends PropsOf<typeof Primitive.Root, "onChange" | "onCheckedChange"> {
  size?: "default" | "sm";
  onChange?: (checked: boolean) => void;
}

/**
 * The thumb moves by the track's width less the padding and its own width: 9 - 1 - 4 = 4 for the
 * default size, 8.25 - 1 - 3.5 = 3.75 for the small one. Whoever changes a width has to change the
 * shift too.
 */
const SIZES = {
  default: { track: "h-5 w-9", thumb: "size-4 data-checked:translate-x-4" },
  sm: { track: "h-4 w-8.25", thumb: "h-3 w-3.5 data-checked:translate-x-3.75" },
};

export function Switch({ size = "default", onChange, className, children, ...props }: SwitchProps) {
  const labelId = useId();
  // The words name the switch only if there is no aria-label, because aria-labelledby would win
  // over it.
  const labelled = hasContent(children);
  return (
    <span
      className={cn(
        "relative inline-flex items-center gap-2 align-middle text-sm",
        props.disabled && "cursor-not-allowed opacity-50",
        className,
      )}
    >
      <Primitive.Root
        // The primitive settles at its first render who holds its state.
        key={props.checked === undefined ? "own" : "controlled"}
        nativeButton
        render={<button type="button" />}
        aria-labelledby={labelled && !props["aria-label"] ? labelId : undefined}
        onCheckedChange={(checked) => onChange?.(checked)}
        className={cn(
          "focus-ring shrink-0 rounded-full p-0.5 forced-colors:border forced-colors:p-px forced-colors:data-checked:bg-[Highlight]",
          props.disabled
            ? "cursor-not-allowed bg-gray-200 data-checked:bg-gray-500"
            : "bg-gray-300 data-checked:bg-primary",
          SIZES[size].track,
        )}
        {...props}
      >
        <Primitive.Thumb
          className={cn(
            "block rounded-full bg-white shadow-xs transition-transform duration-150 ease-thumb motion-reduce:transition-none",
            "forced-colors:bg-[ButtonText] forced-colors:data-checked:bg-[HighlightText]",
            SIZES[size].thumb,
          )}
        />
      </Primitive.Root>
      {labelled && <span id={labelId}>{children}</span>}
    </span>
  );
}
